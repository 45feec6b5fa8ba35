// Request channels: the whitelist of push destinations.
import type { ChannelRegistry } from '../../../channels';

export function register(_channels: ChannelRegistry): void {}
