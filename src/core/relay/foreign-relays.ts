import type { RelayUrl } from '../contracts/ids.ts';
import { isPrivateHost } from '../urls/private-host.ts';

const MAX_RELAYS = 5;

/**
 * Those relays in another user's list that this device connects to. That user could otherwise make it open hundreds of
 * connections, or connect to its own network.
 */
export const foreignRelays = (listed: readonly RelayUrl[]): RelayUrl[] =>
  listed.filter((url) => !isPrivateHost(url)).slice(0, MAX_RELAYS);
