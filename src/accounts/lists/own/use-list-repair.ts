import type { NostrEvent } from '#src/core/contracts/events.ts';
import { madeChangeName } from '#src/core/names/kv-prefixes.ts';
import { readFolded } from '#src/core/store/fold-cache.ts';
import { lazyModule } from '#src/core/waves.ts';
import { useListAccess } from './use-list-access.ts';

const loadChanges = lazyModule('page', () => import('./change-list.ts'));

/**
 * For code that receives editions of the account's lists from relays: applies changes again that an edition lacks.
 * Resolves to whether there were any, and never rejects.
 */
export function useListRepair(): (event: NostrEvent) => Promise<boolean> {
  const access = useListAccess();
  return async (event) => {
    if (!access || !(await readFolded(madeChangeName(access.user.pubkey, event.kind)))) return false;
    try {
      const { repairList } = await loadChanges();
      return await repairList(access, event.kind, event);
    } catch {
      return false; // The next edition or change tries again.
    }
  };
}
