// When a community was last active, as far as its relays can tell without decrypting anything.
import { chunksOf } from '#src/core/chunks-of.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey, deriveGuestbookStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';

const MAX_CHANNELS = 64;
/** Many relays refuse requests with more filters. */
const BATCH_TARGETS = 10;

export interface ActivityTarget {
  /** Identifies the listing. */
  readonly key: string;
  /** Public keys of the community's streams. */
  readonly authors: readonly string[];
  readonly relays: readonly string[];
}

/** A community whose card is visible, with the channels that the card knows. */
export interface ShownCommunity {
  readonly community: Community;
  readonly publicChannelIds: readonly string[];
}

/** The streams that an invite gives access to. Deriving each key takes a moment. */
export function* communityStreams({ community, publicChannelIds }: ShownCommunity): Iterable<string> {
  const { id, privateChannels, root, rootEpoch } = community;
  yield deriveGuestbookStreamKey(root, id, rootEpoch).pk;
  yield currentControlStreamKey(community).pk;
  for (const channel of privateChannels.slice(0, MAX_CHANNELS)) {
    yield deriveChannelStreamKey(channel.key, channel.id, channel.epoch).pk;
  }
  for (const channelId of publicChannelIds.slice(0, MAX_CHANNELS)) {
    yield deriveChannelStreamKey(root, parseHex32(channelId), rootEpoch).pk;
  }
}

export interface ActivityBatch {
  readonly relays: readonly RelayUrl[];
  readonly filters: readonly NostrFilter[];
}

/** Combines the requests for communities on the same relays. Each filter asks for the newest wrap of a community. */
export function activityFilterBatches(targets: readonly ActivityTarget[], untilSecs: number): ActivityBatch[] {
  const groups = new Map<string, { readonly relays: readonly RelayUrl[]; readonly filters: NostrFilter[] }>();
  for (const { authors, relays: named } of targets) {
    const relays = normalizeRelayList(named).toSorted();
    if (authors.length === 0 || relays.length === 0) continue;
    const key = relays.join('\n');
    const group = groups.get(key) ?? { relays, filters: [] };
    groups.set(key, group);
    group.filters.push({ kinds: [STREAM_WRAP_KIND], authors: [...authors], until: untilSecs, limit: 1 });
  }
  return [...groups.values()].flatMap(({ filters, relays }) =>
    chunksOf(filters, BATCH_TARGETS).map((some) => ({ relays, filters: some })),
  );
}

/** In seconds. Ignores dates in the future. */
export function newestActivity(
  targets: readonly ActivityTarget[],
  events: readonly Pick<NostrEvent, 'pubkey' | 'created_at'>[],
  nowSecs: number,
): ReadonlyMap<string, number> {
  const newestOf = new Map<string, number>();
  for (const { created_at: at, pubkey } of events) {
    if (at <= nowSecs) newestOf.set(pubkey, Math.max(at, newestOf.get(pubkey) ?? 0));
  }
  const times = targets.map(
    ({ authors, key }) => [key, Math.max(0, ...authors.map((author) => newestOf.get(author) ?? 0))] as const,
  );
  return new Map(times.filter(([, at]) => at > 0));
}
