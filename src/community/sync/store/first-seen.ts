// Stores when each author was first seen in a channel. That way, only newer messages have to be read instead of all of
// them.
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { firstSeenKey } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { WRITTEN_KINDS } from './channel-kinds.ts';
import { queryChannelRumors } from './query-channel-rumors.ts';

export type FirstSeen = Map<Pubkey, number>;

interface FirstSeenOptions extends QueryOptions {
  readonly sinceMs: number;
  /** Maximum number of messages to read. */
  readonly limit: number;
}

const MAX_AUTHORS = 4000;
const OVERLAP_MS = 600_000;
const REWRITE_MS = 600_000;
/** First appearances found in older history are only kept in memory, so everything is read again after this time. */
const RESCAN_MS = 86_400_000;

/** First appearances seen by this page since the record was loaded, by the record's key. */
const notes = new Map<string, FirstSeen>();

async function scanFirstSeen(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  { sinceMs, limit, signal }: FirstSeenOptions,
): Promise<FirstSeen> {
  const since = Math.floor(sinceMs / 1000);
  const rows = await queryChannelRumors(communityIdHex, channelIdHex, [{ kinds: WRITTEN_KINDS, since, limit }], {
    signal,
  });
  const firstSeen: FirstSeen = new Map();
  for (const { author, ms } of rows) keepEarlier(firstSeen, author, ms);
  return firstSeen;
}

/** Times are in milliseconds. */
export async function loadFirstSeenAuthors(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  { sinceMs, limit, signal }: FirstSeenOptions,
): Promise<FirstSeen> {
  const key = firstSeenKey(communityIdHex, channelIdHex);
  const { kv } = getLocalDb();
  const record = parseRecord(await kv.get(key).catch(() => undefined));
  const scannedMs = nowMs();
  const isFullScan = !record || Math.abs(scannedMs - record.fullScanMs) > RESCAN_MS;
  const scanSinceMs = isFullScan ? sinceMs : Math.max(sinceMs, Math.min(record.scannedToMs, scannedMs) - OVERLAP_MS);
  const scanned = await scanFirstSeen(communityIdHex, channelIdHex, { sinceMs: scanSinceMs, limit, signal });
  const noted = notes.get(key);
  notes.delete(key);

  const firstSeen: FirstSeen = new Map(record?.entries);
  let changed = false;
  for (const [author, ms] of [...scanned, ...(noted ?? [])]) changed = keepEarlier(firstSeen, author, ms) || changed;
  if (changed || isFullScan || scannedMs - record.scannedToMs > REWRITE_MS) {
    const entries = [...firstSeen].toSorted(([, a], [, b]) => a - b).slice(0, MAX_AUTHORS);
    // If storing fails, the same messages are read again.
    const fullScanMs = isFullScan ? scannedMs : record.fullScanMs;
    await kv.set(key, { v: 1, scannedToMs: scannedMs, fullScanMs, entries }).catch(() => {});
  }
  return firstSeen;
}

/** Records older messages, which the next scan may not reach. */
export function noteFirstSeen(communityIdHex: CommunityId, rows: readonly PlainRumor[]): void {
  for (const { author, channelIdHex, kind, ms } of rows) {
    if (!channelIdHex || !WRITTEN_KINDS.includes(kind)) continue;
    const key = firstSeenKey(communityIdHex, channelIdHex);
    const ofChannel = notes.get(key) ?? new Map<Pubkey, number>();
    notes.set(key, ofChannel);
    keepEarlier(ofChannel, author, ms);
  }
}

export const resetFirstSeen = (): void => notes.clear();

/** Returns whether this changed anything. */
function keepEarlier(firstSeen: FirstSeen, author: Pubkey, ms: number): boolean {
  const known = firstSeen.get(author);
  if (known !== undefined && known <= ms) return false;
  firstSeen.set(author, ms);
  return true;
}

interface FirstSeenRecord {
  readonly scannedToMs: number;
  readonly fullScanMs: number;
  readonly entries: readonly [Pubkey, number][];
}

function parseRecord(value: unknown): FirstSeenRecord | undefined {
  const { v, scannedToMs, fullScanMs, entries } = (value ?? {}) as Record<string, unknown>;
  if (v !== 1 || typeof scannedToMs !== 'number' || !Array.isArray(entries)) return undefined;
  const isEntry = (entry: unknown): entry is [Pubkey, number] =>
    Array.isArray(entry) && typeof entry[0] === 'string' && typeof entry[1] === 'number';
  return { scannedToMs, fullScanMs: typeof fullScanMs === 'number' ? fullScanMs : 0, entries: entries.filter(isEntry) };
}
