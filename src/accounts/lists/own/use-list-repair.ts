import { madeChangeName } from '#src/core/names/kv-prefixes.ts';
import { readFolded } from '#src/core/store/fold-cache.ts';
import { useListAccess } from './use-list-access.ts';

/**
 * For whoever hears of a new edition of one of the account's lists: makes again what it lacks of the changes that were
 * made here while a relay was silent. Resolves with whether there were any, and never fails.
 */
export function useListRepair(): (kind: number) => Promise<boolean> {
  const access = useListAccess();
  return async (kind) => {
    if (!access || !(await readFolded(madeChangeName(access.user.pubkey, kind)))) return false;
    try {
      const { repairList } = await import('./change-list.ts');
      return await repairList(access, kind);
    } catch {
      return false; // The next edition or change brings another try.
    }
  };
}
