// Whom the user has blocked or unblocked on this device while the published list doesn't say so: it is still being
// written, or it is full.
import { localBlocksName } from '#src/core/names/kv-prefixes.ts';
import { localBlocksLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';

export interface LocalBlock {
  readonly isBlocked: boolean;
  /** The list has no room or has been changed elsewhere since, so the user is only blocked on this device. */
  readonly isOnlyHere?: boolean;
  /** When the user made the change, on the device clock. Older versions didn't store it. */
  readonly madeMs?: number;
}

/** By the public key of the blocked or unblocked user. */
export type LocalBlocks = Readonly<Record<string, LocalBlock>>;

export const readLocalBlocks = async (pubkey: string): Promise<LocalBlocks> =>
  (await readFolded<LocalBlocks>(localBlocksName(pubkey))) ?? {};

export const changeLocalBlocks = (pubkey: string, change: (blocks: LocalBlocks) => LocalBlocks): Promise<void> =>
  withTabLock(localBlocksLock(pubkey), async () => {
    const before = await readLocalBlocks(pubkey);
    const next = change(before);
    if (next !== before) await writeFolded(localBlocksName(pubkey), next);
  });

/** The published list as changed on this device. */
export const withLocalBlocks = (published: readonly string[], blocks: LocalBlocks): ReadonlySet<string> =>
  new Set([
    ...published.filter((person) => blocks[person]?.isBlocked !== false),
    ...Object.keys(blocks).filter((person) => blocks[person]?.isBlocked),
  ]);
