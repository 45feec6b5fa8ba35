// Connections may take their time: Node.js drops an address that hasn't answered within a quarter of a second for the
// host's next one. Where that is an IPv6 address and the network has none, far servers could never be reached.
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';

export const waitForSlowNetworks = () => setDefaultAutoSelectFamilyAttemptTimeout(2000);
