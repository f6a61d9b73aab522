import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { TIMELINE_SNAPSHOT_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { listFoldedKeys, readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';

export const clearChannelSnapshots = (channelIdHex: ChannelId): Promise<void> =>
  rewriteSnapshots(
    () => false,
    (name) => name.endsWith(`:${channelIdHex}`),
  );

export const purgeAuthorFromSnapshots = (author: Pubkey): Promise<void> =>
  rewriteSnapshots((row) => row.author !== author);

export function dropFromSnapshots(rumorIds: Iterable<string>): Promise<void> {
  const dropped = new Set(rumorIds);
  return rewriteSnapshots((row) => !dropped.has(row.rumorId));
}

/** Never rejects. Rows that couldn't be removed are filtered out when reading. */
async function rewriteSnapshots(
  isKept: (row: PlainRumor) => boolean,
  isMeant: (name: string) => boolean = () => true,
): Promise<void> {
  const names = await listFoldedKeys(TIMELINE_SNAPSHOT_PREFIX).catch(() => []);
  await Promise.all(
    names.filter(isMeant).map(async (name) => {
      const rows = (await readFolded<readonly PlainRumor[]>(name)) ?? [];
      const kept = rows.filter(isKept);
      if (kept.length < rows.length) await writeFolded(name, kept);
    }),
  );
}
