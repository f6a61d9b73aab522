// Tracks since when people in a community are known. Images by people known for at least a day load automatically.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';

/** All times are in milliseconds. */
export interface SightingsRecord {
  readonly v: 1;
  /** When this device started to track each channel. */
  readonly channels: Readonly<Record<ChannelId, number>>;
  /** When each person was first seen. */
  readonly authors: Readonly<Record<Pubkey, number>>;
}

const MEDIA_TRUST_AGE_MS = 86_400_000;
/** While a channel's history is being loaded, the messages' own dates are used. */
const BACKDATING_MS = 300_000;
const MAX_AUTHORS = 5000;

/** Adds the authors seen in a channel. `undefined` if nothing changes. */
export function mergeSightings(
  record: SightingsRecord | undefined,
  channelIdHex: ChannelId,
  seen: Iterable<readonly [author: Pubkey, ms: number]>,
  nowMs: number,
): SightingsRecord | undefined {
  const { channels, authors }: Pick<SightingsRecord, 'channels' | 'authors'> = record ?? { channels: {}, authors: {} };
  const startMs = channels[channelIdHex];
  const isBackdating = startMs === undefined || nowMs - startMs < BACKDATING_MS;
  const merged = new Map(Object.entries(authors) as [Pubkey, number][]);
  for (const [author, ms] of seen) {
    const firstMs = isBackdating ? Math.min(ms, nowMs) : nowMs;
    if ((merged.get(author) ?? Infinity) > firstMs) merged.set(author, firstMs);
  }
  const earliest = earliestOf(merged);
  // Authors who are dropped because of the limit don't count as a change, because they would be reported again and
  // again.
  if (startMs !== undefined && earliest.every(([author, ms]) => authors[author] === ms)) return undefined;
  return {
    v: 1,
    channels: { ...channels, [channelIdHex]: startMs ?? nowMs },
    authors: Object.fromEntries(earliest) as SightingsRecord['authors'],
  };
}

/** Merges the records of two tabs. The earlier times count. */
export function joinSightings(one: SightingsRecord | undefined, other: SightingsRecord): SightingsRecord {
  if (one?.v !== 1) return other;
  return {
    v: 1,
    channels: earlierOf(one.channels, other.channels),
    authors: Object.fromEntries(earliestOf(Object.entries(earlierOf(one.authors, other.authors)))),
  };
}

function earlierOf(one: Readonly<Record<string, number>>, other: Readonly<Record<string, number>>) {
  const times = Object.entries(other).map(([id, ms]) => [id, Math.min(ms, one[id] ?? Infinity)] as const);
  return { ...one, ...Object.fromEntries(times) };
}

const earliestOf = <Id>(firstMs: Iterable<readonly [Id, number]>): (readonly [Id, number])[] =>
  [...firstMs].toSorted(([, a], [, b]) => a - b).slice(0, MAX_AUTHORS);

export function isEstablishedAuthor(record: SightingsRecord, author: Pubkey, nowMs: number): boolean {
  const firstMs = record.authors[author];
  if (firstMs === undefined) return false;
  return firstMs < watchedSinceMs(record) || nowMs - firstMs >= MEDIA_TRUST_AGE_MS;
}

/** Whether the difference affects whose media load automatically. */
export function sightingsVerdictChanged(
  a: SightingsRecord | undefined,
  b: SightingsRecord | undefined,
  nowMs: number,
): boolean {
  if (a === b) return false;
  if (!a || !b || watchedSinceMs(a) !== watchedSinceMs(b)) return true;
  const authors = new Set([...Object.keys(a.authors), ...Object.keys(b.authors)] as Pubkey[]);
  return [...authors].some(
    (author) =>
      a.authors[author] !== b.authors[author] &&
      isEstablishedAuthor(a, author, nowMs) !== isEstablishedAuthor(b, author, nowMs),
  );
}

/** When the next person counts as known. */
export function nextSightingMaturity(record: SightingsRecord, nowMs: number): number | undefined {
  let next = Infinity;
  for (const firstMs of Object.values(record.authors)) {
    const maturesMs = firstMs + MEDIA_TRUST_AGE_MS;
    if (maturesMs > nowMs && maturesMs < next) next = maturesMs;
  }
  return next === Infinity ? undefined : next;
}

const watchedSinceMs = ({ channels }: SightingsRecord): number => Math.min(...Object.values(channels));

export interface MediaHoldContext {
  readonly self: Pubkey | undefined;
  readonly mode: 'always' | 'trusted' | 'never';
  readonly isStaff?: (member: Pubkey) => boolean;
  readonly trusted?: ReadonlySet<string>;
  readonly follows?: ReadonlySet<string>;
  readonly sightings: SightingsRecord | undefined;
  /** In milliseconds. */
  readonly now: number;
}

/** Whether an author's media only load on request. */
export function isMediaHeldFor(author: Pubkey, context: MediaHoldContext): boolean {
  const { self, mode, isStaff, trusted, follows, sightings, now } = context;
  if (author === self || mode === 'always') return false;
  if (mode === 'never') return true;
  if (isStaff?.(author) || trusted?.has(author) || follows?.has(author)) return false;
  return !(sightings && isEstablishedAuthor(sightings, author, now));
}
