import type { NostrEvent } from '#src/core/contracts/events.ts';
import { madeChangeName } from '#src/core/names/kv-prefixes.ts';
import { readFolded } from '#src/core/store/fold-cache.ts';
import { lazyModule } from '#src/core/waves.ts';
import { useListAccess } from './use-list-access.ts';

const loadChanges = lazyModule('page', () => import('./change-list.ts'));

/**
 * For whoever gets an edition of one of the account's lists from a relay: makes again what it lacks of the changes that
 * were made here. Resolves with whether there were any, and never fails.
 */
export function useListRepair(): (event: NostrEvent) => Promise<boolean> {
  const access = useListAccess();
  return async (event) => {
    if (!access || !(await readFolded(madeChangeName(access.user.pubkey, event.kind)))) return false;
    try {
      const { repairList } = await loadChanges();
      return await repairList(access, event.kind, event);
    } catch {
      return false; // The next edition or change brings another try.
    }
  };
}
