import { useEffect } from 'react';
import { keepEntriesOnlyHere } from '#src/core/store/entries-only-here.ts';
import { wipeAfterClearing } from '../logout/wipe-after-clearing.ts';

/** If the browser deletes the databases of the open page, nothing is lost, unless the user wants that. */
export function KeepLocalData(): null {
  useEffect(() => {
    const stopWatching = wipeAfterClearing(); // First, because the next line may restore something.
    void keepEntriesOnlyHere();
    return stopWatching;
  }, []);
  return null;
}
