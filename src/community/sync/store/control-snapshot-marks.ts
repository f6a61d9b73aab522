// Records which control rumors were read from which control address. After a change of the root, the rumors at its
// address are those that its founder has carried over.
import type { CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { controlMarksPrefix } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';

const written = new Set<string>();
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
  const prefix = prefixOf(communityIdHex, streamPk);
  let reading = known.get(prefix);
  if (!reading) {
    const { kv } = getLocalDb();
    if (!watches.has(prefix))
      watches.set(
        prefix,
        kv.watch(prefix, () => known.delete(prefix)),
      );
    reading = kv.list({ prefix }).then((marks) => new Set(marks.map(({ key }) => key.slice(prefix.length) as EventId)));
    known.set(prefix, reading);
    reading.catch(() => known.delete(prefix));
  }
  const ids = await reading;
  return ids.size > 0 ? ids : undefined;
}

/** Rejects if any record couldn't be written. The rumors then count as not stored. */
export async function markControlSnapshot(communityIdHex: CommunityId, rumors: readonly PlainRumor[]): Promise<void> {
  const { kv } = getLocalDb();
  const marks = rumors.flatMap(({ rumorId, streamPk }) =>
    streamPk ? [{ prefix: prefixOf(communityIdHex, streamPk), rumorId }] : [],
  );
  const added = marks.filter(({ prefix, rumorId }) => !written.has(prefix + rumorId));
  const keys = added.map(({ prefix, rumorId }) => prefix + rumorId);
  const writing = kv.setMany(keys.map((key) => ({ key, value: 1 }))).then(() => {
    for (const key of keys) written.add(key);
  });
  for (const prefix of new Set(added.map((mark) => mark.prefix))) {
    const ids = added.flatMap((mark) => (mark.prefix === prefix ? mark.rumorId : []));
    const before = known.get(prefix);
    if (!before) continue;
    const reading = Promise.all([before, writing]).then(([others]) => new Set([...others, ...ids]));
    known.set(prefix, reading);
    reading.catch(() => known.delete(prefix));
  }
  await writing;
}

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
  for (const memory of [watches, written, known]) memory.clear();
}
