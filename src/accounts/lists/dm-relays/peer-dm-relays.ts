import { steadyMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { type ListPool, queryEachRelay } from '#src/core/relay/query-each-relay.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import { hasRelayHabit, noteRelayHabit } from '#src/core/relay/relay-habits.ts';
import { newestRelayListEvent, parseRelayListTags, RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import { pickNewestReplaceable, queryStoreByAuthor } from '../own/editions.ts';
import { DM_RELAY_LIST_KIND, dmRelayListUrls } from './dm-relay-list.ts';

const TIMEOUT_MS = 6_000;
/** How much longer the others may take once a list was found or the last awaited relay has answered. */
const GRACE_MS = 1_500;
/** A relay that hasn't answered for this long isn't waited for any more, because it may never do so. */
const PATIENCE_MS = 600_000;
/** Each message goes to all of them, and a list can name hundreds. */
const MAX_RELAYS = 5;

interface PeerLookup {
  /**
   * Also query the relays that the peer names. Only for people to whom the account is writing: others could make this
   * device connect to any address, and learn who opens a conversation with them.
   */
  readonly followPeerRelays: boolean;
}

/** No list was found, but not all relays have answered. */
export class PeerRelaysUnclearError extends Error {
  override readonly name = 'PeerRelaysUnclearError';
}

/** By relay, since when it hasn't answered, on the steady clock. */
const silentSinceMs = new Map<RelayUrl, number>();

/**
 * The relays on which a user wants to receive private messages; empty when they have no such list. Rejects when that
 * isn't certain: the message could otherwise go to relays that the recipient doesn't read.
 */
export async function fetchPeerDmRelays(
  pool: Pick<RelayPool, 'relay' | 'asGuest'>,
  pubkey: string,
  relays: readonly string[],
  signal: AbortSignal | undefined,
  { followPeerRelays }: PeerLookup,
): Promise<readonly RelayUrl[]> {
  const ask = async (from: ListPool, urls: readonly string[], ...kinds: readonly number[]) => {
    const filters = kinds.map((kind) => ({ kinds: [kind], authors: [pubkey], limit: 1 }));
    const enough = new AbortController();
    const stop = AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), enough.signal, ...(signal ? [signal] : [])]);
    const endSoon = () => setTimeout(() => enough.abort(), GRACE_MS);
    let isFound = false;
    const onAnswer = (events: readonly NostrEvent[]) => {
      if (isFound || !events.some((event) => event.pubkey === pubkey && event.kind === DM_RELAY_LIST_KIND)) return;
      isFound = true;
      endSoon();
    };
    const awaited = urls.filter(mayAnswer);
    const others = urls.filter((url) => !mayAnswer(url));
    const [first, second] = await Promise.all([
      queryEachRelay(from, awaited, filters, stop, onAnswer).finally(endSoon),
      queryEachRelay(from, others, filters, stop, onAnswer),
    ]);
    const answered = [...first.answered, ...second.answered];
    for (const relay of answered) noteAnswer(relay);
    // Otherwise, the device may be offline. Once a list was found, the others weren't given enough time.
    if (answered.length > 0 && !isFound) for (const relay of first.failed) noteSilence(relay);
    return {
      events: [...first.events, ...second.events],
      hasAnswer: answered.length > 0,
      isWhole: !first.failed.some(mayAnswer),
    };
  };
  const own = await ask(pool, relays, DM_RELAY_LIST_KIND, RELAY_LIST_KIND);
  const peerRelays = followPeerRelays ? writeRelaysOf(own.events, pubkey) : [];
  const peers = peerRelays.length > 0 ? await ask(guestFirst(pool), peerRelays, DM_RELAY_LIST_KIND) : undefined;
  // A list that this device has seen is valid until a newer one is found.
  const stored = await queryStoreByAuthor(getEventStore(), pubkey, [DM_RELAY_LIST_KIND]);
  const events = [...own.events, ...(peers?.events ?? []), ...stored.events];
  const list = pickNewestReplaceable(events, pubkey, DM_RELAY_LIST_KIND);
  if (!list && !own.hasAnswer) throw new Error('No relay could tell where this person is reached');
  if (!list && !(own.isWhole && peers?.isWhole !== false)) throw new PeerRelaysUnclearError();
  return dmRelayListUrls(list)
    .filter((url) => !isPrivateHost(url))
    .slice(0, MAX_RELAYS);
}

/** The account only logs in to relays that refuse guests. */
const guestFirst = (pool: Pick<RelayPool, 'relay' | 'asGuest'>): ListPool => ({
  relay: (url) => ({
    async *req(filters, options) {
      for await (const message of pool.asGuest.relay(url).req(filters, options)) {
        if (message[0] === 'CLOSED') return yield* pool.relay(url).req(filters, options);
        yield message;
      }
    },
  }),
});

/** Whether it is worth waiting for the relay. */
const mayAnswer = (relay: string): boolean => !isRelayCoolingDown(relay) && !hasRelayHabit(relay, 'hides lists');

function noteAnswer(relay: RelayUrl): void {
  silentSinceMs.delete(relay);
  noteRelayHabit(relay, 'hides lists', false);
}

/** Kept across visits. Otherwise, the first message of each visit would wait for the relay again. */
function noteSilence(relay: RelayUrl): void {
  const sinceMs = silentSinceMs.get(relay) ?? steadyMs();
  if (isRelayCoolingDown(relay)) silentSinceMs.delete(relay);
  else if (steadyMs() - sinceMs >= PATIENCE_MS) noteRelayHabit(relay, 'hides lists');
  else silentSinceMs.set(relay, sinceMs);
}

function writeRelaysOf(events: readonly NostrEvent[], pubkey: string): RelayUrl[] {
  const list = newestRelayListEvent(events.filter((event) => event.pubkey === pubkey));
  const entries = list ? parseRelayListTags(list) : [];
  return entries.flatMap(({ url, write }) => (write && !isPrivateHost(url) ? [url] : []));
}
