// Stores the last visible rows of each channel, so that the next visit can show them immediately.
import type { QueryClient, QueryKey } from '@tanstack/react-query';
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { perfMark } from '#src/core/debug/performance-timeline.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import {
  TIMELINE_SNAPSHOT_ORDER,
  TIMELINE_SNAPSHOT_PREFIX,
  timelineSnapshotName,
} from '#src/core/names/kv-prefixes.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import type { OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';
import { DELETION_KIND, REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { isUnsentRow } from '../../outbox/outbox-rows.ts';
import { CHANNEL_MESSAGE_KINDS, CORRECTION_KINDS } from '../channel-kinds.ts';
import { toUnsignedEvent } from '../community-store.ts';
import { countsAbout } from '../query-counted.ts';
import { KvRecencyIndex } from './recency-index.ts';
import { isRemovedMessage } from '#src/core/store/removed-messages.ts';

type Row = PlainRumor & Partial<Pick<OpenedRumorRow, 'seal' | 'wrapId'>>;

const MAX_MESSAGES = 40;
const MAX_SIDE_ROWS = 200;
const MAX_CORRECTIONS = 20;
/** The number of side rows that one person can have. */
const SHARE = 40;
const MAX_SNAPSHOTS = 40;
/** Makes the data stale, so that it is refetched immediately. */
const SEED_AGE_MS = 60_000;

const order = new KvRecencyIndex(TIMELINE_SNAPSHOT_PREFIX, TIMELINE_SNAPSHOT_ORDER, MAX_SNAPSHOTS);
/** Only once per page. Afterwards, the query has newer data. */
const tried = new Set<string>();
const seeded = new Set<string>();

export async function persistTimelineSnapshot(
  viewer: Pubkey,
  channelIdHex: ChannelId,
  rows: readonly Row[],
): Promise<void> {
  const kept = newestMessages(rows.filter((row) => !isUnsentRow(row) && !isRemovedMessage(row.rumorId)))
    // The seal is larger than the message.
    .map(({ seal: _seal, wrapId: _wrapId, ...row }): PlainRumor => row);
  if (kept.length === 0) return;
  perfMark('snap.persist', `${channelIdHex.slice(0, 8)} ${kept.length} row(s)`);
  const name = timelineSnapshotName(viewer, channelIdHex);
  await writeFolded(name, kept);
  await order.touch(name);
}

/**
 * With the reactions and edits that count. Thousands of others must not displace the messages, or the deletion of one.
 */
function newestMessages(rows: readonly Row[]): Row[] {
  const newestFirst = rows.toSorted((a, b) => b.ms - a.ms);
  const isMessage = ({ kind }: Row) => CHANNEL_MESSAGE_KINDS.includes(kind);
  const messages = newestFirst.filter(isMessage).slice(0, MAX_MESSAGES);
  const ids = new Set<string | undefined>(messages.map(({ rumorId }) => rumorId));
  const counts = countsAbout(
    messages.map(({ author, rumorId }) => ({ id: rumorId, pubkey: author })),
    SHARE,
  );
  const named = ({ tags }: Row) => [...new Set(tags.flatMap(([name, id = '']) => (name === 'e' ? id : [])))];
  const withdrawn = new Set(
    rows.flatMap((row) => (row.kind === DELETION_KIND ? named(row).map((id) => `${row.author} ${id}`) : [])),
  );
  const sideRows = newestFirst.filter(
    (row) =>
      !isMessage(row) &&
      named(row).some((id) => ids.has(id)) &&
      !(row.kind === REACTION_KIND && withdrawn.has(`${row.author} ${row.rumorId}`)) &&
      counts(toUnsignedEvent(row)),
  );
  const isCorrection = ({ kind }: Row) => CORRECTION_KINDS.includes(kind);
  const corrections = sideRows.filter(isCorrection);
  const counted = new Map<string, number>();
  for (const id of corrections.flatMap(named)) counted.set(id, (counted.get(id) ?? 0) + 1);
  // Messages with more corrections are left out. Without all of them, a deleted one could appear.
  const isKept = (id: string) => ids.has(id) && (counted.get(id) ?? 0) <= MAX_CORRECTIONS;
  const kept = [
    ...messages.filter(({ rumorId }) => isKept(rumorId)),
    ...corrections.filter((row) => named(row).some(isKept)),
    ...sideRows.filter((row) => !isCorrection(row)).slice(0, MAX_SIDE_ROWS),
  ];
  return kept.toSorted((a, b) => b.ms - a.ms);
}

/** Fills the channel's query with the stored rows if it is empty. */
export async function prewarmTimelineSnapshot(
  queryClient: QueryClient,
  viewer: Pubkey,
  channelIdHex: ChannelId,
  queryKey: QueryKey,
): Promise<void> {
  const name = timelineSnapshotName(viewer, channelIdHex);
  const hasRows = () => ((queryClient.getQueryData(queryKey) as readonly unknown[] | undefined)?.length ?? 0) > 0;
  if (tried.has(name) || hasRows()) return;
  registerExitReset('timeline snapshots', resetTimelineSnapshots);
  tried.add(name);
  const stored = await readFolded<readonly PlainRumor[]>(name);
  const rows = (stored ?? [])
    .filter(
      (row) =>
        row.channelIdHex === channelIdHex && !isRemovedMessage(row.rumorId) && !isExpired(row.tags, nowSeconds()),
    )
    .toReversed();
  if (rows.length === 0) return perfMark('snap.prewarm', `${channelIdHex.slice(0, 8)} miss`);
  if (hasRows()) return;
  queryClient.setQueryData(queryKey, rows, { updatedAt: deviceMs() - SEED_AGE_MS });
  seeded.add(name);
  perfMark('snap.prewarm', `${channelIdHex.slice(0, 8)} seeded ${rows.length} row(s)`);
}

/** Returns `true` once after the query was filled from a snapshot. The store's answer must then replace those rows. */
export const consumeSnapshotSeed = (viewer: Pubkey, channelIdHex: ChannelId): boolean =>
  seeded.delete(timelineSnapshotName(viewer, channelIdHex));

export function resetTimelineSnapshots(): void {
  tried.clear();
  seeded.clear();
  order.reset();
}
