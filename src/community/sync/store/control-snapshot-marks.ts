// Which control rumors were read from which control address. After a community has changed its root, what its new address
// holds is the state that the founder of that root vouches for.
import type { CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { controlMarksPrefix } from '#src/core/names/kv-prefixes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';

const written = new Set<string>();

/** Nothing when no rumor of this address is stored. Fails when the device can't tell. */
export async function controlSnapshotIds(
  communityIdHex: CommunityId,
  streamPk: Pubkey,
): Promise<ReadonlySet<EventId> | undefined> {
  const prefix = `${controlMarksPrefix(communityIdHex)}${streamPk}:`;
  const marks = await getLocalDb().kv.list({ prefix });
  return marks.length > 0 ? new Set(marks.map(({ key }) => key.slice(prefix.length) as EventId)) : undefined;
}

/** Fails when a mark could not be written: the rumors then count as not stored. */
export async function markControlSnapshot(communityIdHex: CommunityId, rumors: readonly PlainRumor[]): Promise<void> {
  const { kv } = getLocalDb();
  const keys = rumors.flatMap(({ rumorId, streamPk }) =>
    streamPk ? [`${controlMarksPrefix(communityIdHex)}${streamPk}:${rumorId}`] : [],
  );
  await Promise.all(
    keys.map(async (key) => {
      if (written.has(key)) return;
      await kv.set(key, 1);
      written.add(key);
    }),
  );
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
  await Promise.allSettled(old.map(({ key }) => kv.delete(key)));
}

export const resetControlSnapshotMarks = (): void => written.clear();
