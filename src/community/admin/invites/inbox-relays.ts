import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { foreignRelays } from '#src/core/relay/foreign-relays.ts';
import { newestRelayListEvent, parseRelayListTags, RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { DM_RELAY_LIST_KIND, dmRelayListUrls } from '#src/accounts/lists/dm-relays/dm-relay-list.ts';
import { pickNewestReplaceable } from '#src/accounts/lists/own/editions.ts';
import { ownListsPool } from '#src/accounts/lists/own/own-lists.ts';

const TIMEOUT_MS = 6_000;
const PATIENCE_MS = 4_000;

/**
 * The relays on which a user looks for invites: those for direct messages, otherwise those the user reads. Rejects
 * without a network connection.
 */
export async function fetchInboxRelays(pool: Pick<RelayPool, 'query'>, pubkey: Pubkey): Promise<readonly RelayUrl[]> {
  const filter = { kinds: [DM_RELAY_LIST_KIND, RELAY_LIST_KIND], authors: [pubkey], limit: 4 };
  const ask = async (eoseTimeout?: number) => {
    const events = await pool.query([filter], { signal: AbortSignal.timeout(TIMEOUT_MS), eoseTimeout });
    return events.filter((event) => event.pubkey === pubkey);
  };
  const first = await ask();
  // Only a slow relay may have the list.
  const own = first.some(({ kind }) => kind === DM_RELAY_LIST_KIND) ? first : [...first, ...(await ask(PATIENCE_MS))];
  const wanted = dmRelayListUrls(pickNewestReplaceable(own, pubkey, DM_RELAY_LIST_KIND));
  const list = newestRelayListEvent(own);
  const read = list ? parseRelayListTags(list).flatMap((relay) => (relay.read ? relay.url : [])) : [];
  const relays = foreignRelays(wanted.length > 0 ? wanted : read);
  return relays.length > 0 ? relays : DEFAULT_COMMUNITY_RELAYS;
}

/**
 * The relays that may have invites for the account itself. Includes the defaults, which senders use if they don't find
 * the account's lists.
 */
export const fetchOwnInboxRelays = async (pool: ReadingPool, pubkey: Pubkey): Promise<RelayUrl[]> => [
  ...new Set([...(await fetchInboxRelays(ownListsPool(pool, pubkey), pubkey)), ...DEFAULT_COMMUNITY_RELAYS]),
];
