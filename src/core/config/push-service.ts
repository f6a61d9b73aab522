// The push service, which watches relays while the device sleeps. It is contacted over Nostr, so it has a key and
// relays.
import type { Pubkey } from '../contracts/ids.ts';
import { toHexPubkey } from '../nostr/nip19.ts';
import { getBuildService } from './build-config.ts';
import { CODED_RELAYS, PUSH_SERVICE } from './deployment.ts';
import { parseRelayCsv } from './relay-url.ts';

export const PUSH2_PUBKEY = parseConfigPubkey(getBuildService('NOSTR_PUSH2_PUBKEY', PUSH_SERVICE));
export const PUSH2_RELAYS = parseRelayCsv(
  getBuildService('NOSTR_PUSH2_RELAYS', `${CODED_RELAYS[3]},${CODED_RELAYS[4]}`),
);

export const isPush2Configured = (): boolean => PUSH2_PUBKEY !== undefined && PUSH2_RELAYS.length > 0;

/** Accepts hex in any case, or an npub. */
export function parseConfigPubkey(text: string): Pubkey | undefined {
  return /^\s*nprofile/i.test(text) ? undefined : toHexPubkey(text);
}
