// Companies that inspect what goes over the network sign it with a certificate that Windows knows, but Node.js doesn't.
import * as tls from 'node:tls';
import { attempt } from '../common/attempt';

/** Newer than the types that the program is checked against. */
interface CertificateStores {
  getCACertificates(store: 'default' | 'system'): string[];
  setDefaultCACertificates(certificates: string[]): void;
}

export function trustSystemCertificates(): void {
  // For the child processes.
  process.env['NODE_USE_SYSTEM_CA'] = '1';
  attempt(() => {
    const { getCACertificates, setDefaultCACertificates } = tls as unknown as CertificateStores;
    setDefaultCACertificates([...getCACertificates('default'), ...getCACertificates('system')]);
  });
}
