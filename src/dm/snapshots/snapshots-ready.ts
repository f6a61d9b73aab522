import { localKeys, writeLocal } from '#src/core/local-storage.ts';
import { FORMER_SNAPSHOT_PREFIXES } from '#src/core/names/storage-keys.ts';
import { chatSnapshots } from './chat-snapshots.ts';
import { dmListSnapshots } from './list-snapshot.ts';

/** Resolves when snapshots can be read. A page that uses them waits for this while its code is loading. */
export async function snapshotsReady(): Promise<void> {
  await Promise.all([chatSnapshots.ready(), dmListSnapshots.ready()]);
}

/** Reads the snapshots in advance, and removes those of older builds. */
export function startSnapshots(): void {
  for (const key of FORMER_SNAPSHOT_PREFIXES.flatMap(localKeys)) writeLocal(key, null);
  void snapshotsReady();
}
