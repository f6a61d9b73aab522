// Finds the pack that contains an emoji's image. Messages only have the image's URL.
import { EMOJI_LIST_KIND } from '#src/accounts/lists/emoji/emoji-list.ts';
import {
  EMOJI_PACK_KIND,
  emojiPackEmojis,
  emojiPackTitle,
  newestPackPerCoordinate,
} from '#src/accounts/lists/emoji/emoji-pack.ts';
import { pickNewestReplaceable } from '#src/accounts/lists/own/editions.ts';
import type { NostrEvent, NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { parseAddressCoordinate } from '#src/core/nostr/nip19.ts';
import { newestRelayListEvent, parseRelayListTags, RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import { queryRelaySetEvents } from '#src/core/relay/relay-set-query.ts';

export interface EmojiSource {
  /** The pack's address. */
  readonly coord: string;
  readonly name: string;
}

const LOOKUP_MS = 6_000;
/** How long to wait for the other relays after the first one has sent everything. */
const GRACE_MS = 1_200;
const MAX_PACKS = 100;
/** Users can name any number of relays. */
const MAX_RELAYS = 30;

/** By image URL. If several packs have the same image, the first one counts. */
export function indexEmojiSources(events: readonly Rumor[]): Map<string, EmojiSource> {
  const sources = new Map<string, EmojiSource>();
  for (const [coord, pack] of newestPackPerCoordinate(events.filter(({ kind }) => kind === EMOJI_PACK_KIND))) {
    for (const { url } of emojiPackEmojis(pack)) {
      if (!sources.has(url)) sources.set(url, { coord, name: emojiPackTitle(pack) });
    }
  }
  return sources;
}

export interface EmojiSourceSearch {
  readonly pool: Pick<RelayPool, 'query' | 'asGuest'>;
  readonly store: Pick<EventStore, 'query' | 'event'>;
  /** The reader's. */
  readonly relays: readonly string[];
  readonly signal: AbortSignal;
}

/** Searches the packs that the author has published or collected, on all relays where these may be. */
export async function findRemoteEmojiSource(
  author: string,
  url: string,
  { pool, relays, signal, store }: EmojiSourceSearch,
): Promise<EmojiSource | undefined> {
  const stop = AbortSignal.any([signal, AbortSignal.timeout(LOOKUP_MS)]);
  const atHand: Rumor[] = [];
  // The author must not learn from the relays that they name who looks at the emoji.
  const guest = { query: pool.query.bind(pool), relay: (address: string) => pool.asGuest.relay(address) };
  const gather = async (places: readonly string[], filters: readonly NostrFilter[]) => {
    if (places.length === 0) return [];
    const found = await queryRelaySetEvents(guest, places.slice(0, MAX_RELAYS), filters, stop, {
      graceMs: GRACE_MS,
    }).catch((): NostrEvent[] => []);
    atHand.push(...found);
    // Stored for later lookups on this device.
    for (const event of found) if (event.kind === EMOJI_PACK_KIND) void store.event(event).catch(() => {});
    return found;
  };
  const gatherStored = async (filters: readonly NostrFilter[]) => {
    atHand.push(...(await store.query(filters, { signal: stop }).catch(() => [])));
  };
  const lookUp = (isRight: (event: Rumor) => boolean = () => true) =>
    indexEmojiSources(atHand.filter(isRight)).get(url);
  const isOwn = ({ pubkey }: Rumor) => pubkey === author;

  const ownPacks = { kinds: [EMOJI_PACK_KIND], authors: [author], limit: MAX_PACKS };
  const ownList = { kinds: [EMOJI_LIST_KIND], authors: [author], limit: 1 };
  const [found] = await Promise.all([
    gather(relays, [ownPacks, ownList, relayListOf([author])]),
    gatherStored([ownPacks, ownList]),
  ]);
  const known = lookUp(isOwn);
  if (known) return known;

  const writeRelays = writeRelaysOf(found, [author]);
  await gather(
    writeRelays.filter((relay) => !relays.includes(relay)),
    [ownPacks],
  );
  const published = lookUp(isOwn);
  if (published) return published;

  const list = pickNewestReplaceable(atHand, author, EMOJI_LIST_KIND);
  const collected = (list?.tags ?? []).flatMap(([name, value, hint]) => {
    const address = name === 'a' ? parseAddressCoordinate(value) : undefined;
    return address?.kind === EMOJI_PACK_KIND ? [{ address, hint }] : [];
  });
  if (collected.length === 0) return undefined;
  const filters = collected.map(({ address }) => ({
    kinds: [EMOJI_PACK_KIND],
    authors: [address.pubkey],
    '#d': [address.identifier],
    limit: 1,
  }));
  const places = [...new Set([...writeRelays, ...relays, ...collected.flatMap(({ hint }) => hint || [])])];
  await Promise.all([gather(places, filters), gatherStored(filters)]);
  const gathered = lookUp();
  if (gathered) return gathered;

  const makers = [...new Set(collected.map(({ address }) => address.pubkey))];
  await gather(writeRelaysOf(await gather(places, [relayListOf(makers)]), makers), filters);
  return lookUp();
}

const relayListOf = (authors: readonly string[]): NostrFilter => ({
  kinds: [RELAY_LIST_KIND],
  authors,
  limit: authors.length,
});

/** Where these users publish, according to their newest relay lists. */
function writeRelaysOf(events: readonly NostrEvent[], authors: readonly string[]): string[] {
  const lists = authors.flatMap(
    (author) => newestRelayListEvent(events.filter(({ pubkey }) => pubkey === author)) ?? [],
  );
  return [
    ...new Set(lists.flatMap((list) => parseRelayListTags(list).flatMap(({ url, write }) => (write ? [url] : [])))),
  ];
}
