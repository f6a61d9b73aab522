import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { foreignRelays } from '#src/core/relay/foreign-relays.ts';
import { limitedRelay } from '#src/core/relay/limited-relay.ts';
import { type ListPool, queryEachRelay } from '#src/core/relay/query-each-relay.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import { newestRelayListEvent, parseRelayListTags, RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { pickNewestReplaceable, queryStoreByAuthor } from '../own/editions.ts';
import { DM_RELAY_LIST_KIND, dmRelayListUrls } from './dm-relay-list.ts';

const TIMEOUT_MS = 6_000;
/** How much longer the others may take once a list was found or the last awaited relay has answered. */
const GRACE_MS = 1_500;

interface PeerLookup {
  /**
   * Also query the relays that the peer names. Only for people to whom the account is writing: others could make this
   * device connect to any address, and learn who opens a conversation with them.
   */
  readonly followPeerRelays: boolean;
}

/**
 * The relays on which a user wants to receive private messages; empty when they have no such list, and `undefined` when
 * a relay that may have it wasn't queried or didn't answer. Rejects when none has answered.
 */
export async function fetchPeerDmRelays(
  pool: Pick<RelayPool, 'relay' | 'asGuest'>,
  pubkey: string,
  relays: readonly string[],
  signal: AbortSignal | undefined,
  { followPeerRelays }: PeerLookup,
): Promise<readonly RelayUrl[] | undefined> {
  const ask = async (from: ListPool, urls: readonly string[], ...kinds: readonly number[]) => {
    const filters = kinds.map((kind) => ({ kinds: [kind], authors: [pubkey], limit: 1 }));
    const enough = new AbortController();
    const stop = AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), enough.signal, ...(signal ? [signal] : [])]);
    const endSoon = () => setTimeout(() => enough.abort(), GRACE_MS);
    const onAnswer = (events: readonly NostrEvent[]) => {
      if (events.some((event) => event.pubkey === pubkey && event.kind === DM_RELAY_LIST_KIND)) endSoon();
    };
    const awaited = urls.filter((url) => !isRelayCoolingDown(url));
    const others = urls.filter(isRelayCoolingDown);
    const answers = await Promise.all([
      queryEachRelay(from, awaited, filters, stop, onAnswer).finally(endSoon),
      queryEachRelay(from, others, filters, stop, onAnswer),
    ]);
    return {
      events: answers.flatMap(({ events }) => events),
      hasAnswer: answers.some(({ answered }) => answered.length > 0),
      isWhole: answers.every(({ failed }) => failed.length === 0),
    };
  };
  const own = await ask(pool, relays, DM_RELAY_LIST_KIND, RELAY_LIST_KIND);
  const peerRelays = writeRelaysOf(own.events, pubkey).filter((url) => !relays.includes(url));
  const peers = followPeerRelays ? await ask(guestFirst(pool), peerRelays, DM_RELAY_LIST_KIND) : undefined;
  // A list that this device has seen is valid until a newer one is found.
  const stored = await queryStoreByAuthor(getEventStore(), pubkey, [DM_RELAY_LIST_KIND]);
  const events = [...own.events, ...(peers?.events ?? []), ...stored.events];
  const list = pickNewestReplaceable(events, pubkey, DM_RELAY_LIST_KIND);
  if (list) return foreignRelays(dmRelayListUrls(list));
  if (!own.hasAnswer) throw new Error('No relay could tell where this person is reached');
  return own.isWhole && (peers?.isWhole ?? peerRelays.length === 0) ? [] : undefined;
}

/** The same as far as this device knows, without querying relays; empty if it has no list. */
export async function knownPeerDmRelays(pubkey: string): Promise<readonly RelayUrl[]> {
  const { events } = await queryStoreByAuthor(getEventStore(), pubkey, [DM_RELAY_LIST_KIND]);
  return foreignRelays(dmRelayListUrls(pickNewestReplaceable(events, pubkey, DM_RELAY_LIST_KIND)));
}

/** The account only logs in to relays that refuse guests. */
const guestFirst = (pool: Pick<RelayPool, 'relay' | 'asGuest'>): ListPool => ({
  relay: (url) => ({
    async *req(filters, options) {
      for await (const message of pool.asGuest.relay(url).req(filters, options)) {
        if (message[0] === 'CLOSED') return yield* limitedRelay(pool.relay(url)).req(filters, options);
        yield message;
      }
    },
  }),
});

function writeRelaysOf(events: readonly NostrEvent[], pubkey: string): RelayUrl[] {
  const list = newestRelayListEvent(events.filter((event) => event.pubkey === pubkey));
  const entries = list ? parseRelayListTags(list) : [];
  return foreignRelays(entries.flatMap(({ url, write }) => (write ? [url] : [])));
}
