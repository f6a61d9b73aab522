import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { PROFILE_LOOKUP_RELAYS } from '#src/core/config/relays.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { parseRelayListTags, queryRelayListOn, RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import { editionsOf, pickNewestReplaceable, queryStoreByAuthor } from './editions.ts';
import type { MadeChange } from './made-change.ts';
import { queryAccountRelays } from './query-account-relays.ts';
import { readList, type ListAccess, type ListReading } from './read-list.ts';

const READ_TIMEOUT_MS = 8_000;
/** After one relay has sent a relay list, or has none. */
const LOOKUP_GRACE_MS = 2_000;

/**
 * For writing a list: also queries the relays that only the account's published relay list names. A device that has
 * just signed in, or was away, doesn't know them yet.
 */
export async function readListAtHome(
  access: ListAccess,
  kind: number,
  { known, made }: { readonly known?: Rumor | null | undefined; readonly made: MadeChange | undefined },
): Promise<ListReading> {
  const options = { timeoutMs: READ_TIMEOUT_MS, known };
  const [near, home] = await Promise.all([readList(access, kind, options), findHome(access)]);
  const others = home.relays.filter((url) => !access.relays.includes(url));
  const far = others.length > 0 ? await readList({ ...access, relays: others }, kind, options) : undefined;
  const isBegunHere = made?.mark !== undefined && !made.isSeen && !made.base;
  const editions = editionsOf([...near.editions, ...(far?.editions ?? [])], access.user.pubkey, kind);
  return {
    newest: editions[0],
    editions,
    isStored: near.isStored || far?.isStored === true,
    refused: editions.some(({ id }) => id === near.refused?.id) ? undefined : near.refused,
    answered: [...near.answered, ...(far?.answered ?? [])],
    // Without the relay list, the account may have a newer edition on unknown relays.
    isComplete:
      near.isComplete &&
      far?.isComplete !== false &&
      (home.isFound || (home.isAbsent && editions.length > 0 && !isBegunHere)),
  };
}

interface Home {
  readonly relays: readonly RelayUrl[];
  readonly isFound: boolean;
  /** Whether all queried relays have answered and none has a relay list. */
  readonly isAbsent: boolean;
}

/** The relays with the account's lists, according to its published relay list. */
async function findHome({ eventStore, nostr, relays, user }: ListAccess): Promise<Home> {
  const { events } = await queryStoreByAuthor(eventStore, user.pubkey, [RELAY_LIST_KIND]);
  const stored = pickNewestReplaceable(events, user.pubkey, RELAY_LIST_KIND);
  const signal = AbortSignal.timeout(READ_TIMEOUT_MS);
  if (stored) {
    // The account may have moved to other relays while this device was away.
    const filter = { kinds: [RELAY_LIST_KIND], authors: [user.pubkey], limit: 1 };
    const { events: found } = await queryAccountRelays(nostr, relays, [filter], signal);
    return homeIn(pickNewestReplaceable<Rumor>([stored, ...found], user.pubkey, RELAY_LIST_KIND) ?? stored);
  }
  const places = normalizeRelayList([...relays, ...PROFILE_LOOKUP_RELAYS]);
  const options = { graceMs: LOOKUP_GRACE_MS };
  const { answered, discovery } = await queryRelayListOn(nostr, user.pubkey, places, signal, options);
  if (discovery) return homeIn(discovery.event);
  return { relays: [], isFound: false, isAbsent: answered.length === places.length };
}

const homeIn = (list: Rumor): Home => ({
  relays: parseRelayListTags(list).flatMap(({ url, write }) => (write ? [url] : [])),
  isFound: true,
  isAbsent: false,
});
