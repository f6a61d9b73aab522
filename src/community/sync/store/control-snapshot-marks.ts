// Records which control rumors were read from which control address. After a change of the root, the rumors at its
// address are those that its founder has carried over.
import type { CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { controlMarksPrefix } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';

const written = new Set<string>();
/** Those that are being written can't be read yet. */
const underway = new Set<string>();
/**
 * The recorded ids by address prefix. Cached, because a large community has thousands and every new entry needs them.
 */
const known = new Map<string, Promise<ReadonlySet<EventId>>>();
const watches = new Map<string, Release>();

const prefixOf = (communityIdHex: CommunityId, streamPk: Pubkey) => `${controlMarksPrefix(communityIdHex)}${streamPk}:`;

/** `undefined` if no rumors are recorded for this address. Rejects if they can't be loaded. */
export async function controlSnapshotIds(
  communityIdHex: CommunityId,
  streamPk: Pubkey,
): Promise<ReadonlySet<EventId> | undefined> {
  const ids = await recordedIds(prefixOf(communityIdHex, streamPk));
  return ids.size > 0 ? ids : undefined;
}

function recordedIds(prefix: string): Promise<ReadonlySet<EventId>> {
  const earlier = known.get(prefix);
  if (earlier) return earlier;
  const { kv } = getLocalDb();
  if (!watches.has(prefix))
    watches.set(
      prefix,
      kv.watch(prefix, () => known.delete(prefix)),
    );
  const idsOf = (keys: readonly string[]) =>
    keys.flatMap((key) => (key.startsWith(prefix) ? (key.slice(prefix.length) as EventId) : []));
  const reading = kv.list({ prefix }).then((marks) => new Set(idsOf([...marks.map(({ key }) => key), ...underway])));
  return remember(prefix, reading);
}

function remember(prefix: string, reading: Promise<ReadonlySet<EventId>>): Promise<ReadonlySet<EventId>> {
  known.set(prefix, reading);
  reading.catch(() => known.delete(prefix));
  return reading;
}

/** The rumors count as recorded from now on, though they are stored later. */
export function expectControlSnapshot(communityIdHex: CommunityId, rumors: readonly PlainRumor[]): void {
  const added = marksOf(communityIdHex, rumors);
  for (const { key } of added) underway.add(key);
  for (const prefix of new Set(added.map((mark) => mark.prefix))) {
    const ids = added.flatMap((mark) => (mark.prefix === prefix ? mark.rumorId : []));
    void remember(
      prefix,
      recordedIds(prefix).then((others) => new Set([...others, ...ids])),
    );
  }
}

/** Rejects if any record couldn't be written. The rumors then count as not stored. */
export async function markControlSnapshot(communityIdHex: CommunityId, rumors: readonly PlainRumor[]): Promise<void> {
  const added = marksOf(communityIdHex, rumors);
  expectControlSnapshot(communityIdHex, rumors);
  try {
    await getLocalDb().kv.setMany(added.map(({ key }) => ({ key, value: 1 })));
    for (const { key } of added) written.add(key);
  } catch (error) {
    for (const { prefix } of added) known.delete(prefix);
    throw error;
  } finally {
    for (const { key } of added) underway.delete(key);
  }
}

const marksOf = (communityIdHex: CommunityId, rumors: readonly PlainRumor[]) =>
  rumors.flatMap(({ rumorId, streamPk }) => {
    const prefix = streamPk && prefixOf(communityIdHex, streamPk);
    return prefix && !written.has(prefix + rumorId) ? [{ prefix, rumorId, key: prefix + rumorId }] : [];
  });

export async function pruneControlSnapshotMarks(
  communityIdHex: CommunityId,
  keepAddresses: Iterable<Pubkey>,
): Promise<void> {
  const prefix = controlMarksPrefix(communityIdHex);
  const kept = new Set<string>(keepAddresses);
  const { kv } = getLocalDb();
  const marks = await kv.list({ prefix });
  const old = marks.filter(({ key }) => !kept.has(key.slice(prefix.length).split(':')[0] ?? ''));
  for (const { key } of old) written.delete(key);
  known.clear();
  await Promise.allSettled(old.map(({ key }) => kv.delete(key)));
}

export function resetControlSnapshotMarks(): void {
  for (const release of watches.values()) release();
  for (const memory of [watches, written, underway, known]) memory.clear();
}
