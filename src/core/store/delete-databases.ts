// A database that another tab has open can't be deleted immediately. Its name is recorded until it is gone.
import { sleep } from '../clock.ts';
import { OWED_DELETIONS_KEY } from '../names/storage-keys.ts';

/**
 * Other tabs close their connections as soon as their running transactions end, but a hung tab must not block a logout.
 * Browsers report that a deletion is blocked only to the first request for it, so every deletion waits no longer than
 * this.
 */
export const LONGEST_WAIT_MS = 2000;

/** Deletes databases, but waits only a moment for those that are open elsewhere: the next start finishes them. */
export async function deleteDatabases(names: readonly string[]): Promise<void> {
  const owed = [...new Set(names)];
  noteOwed([...readOwed(), ...owed]);
  await Promise.all(owed.map(deleteDatabase));
}

/** Requests the deletions that earlier ones have left. A database that is opened after this call is empty. */
export function finishOwedDeletions(): void {
  for (const name of readOwed()) void deleteDatabase(name);
}

function deleteDatabase(name: string): Promise<void> {
  const deleted = new Promise<void>((resolve) => {
    const request = indexedDB.deleteDatabase(name);
    request.onsuccess = () => {
      noteOwed(readOwed().filter((other) => other !== name));
      resolve();
    };
    request.onerror = () => resolve();
    void sleep(LONGEST_WAIT_MS).then(resolve);
  });
  return deleted.catch(() => {}); // If the browser refuses the request, the name stays recorded.
}

function readOwed(): string[] {
  try {
    const names: unknown = JSON.parse(localStorage.getItem(OWED_DELETIONS_KEY) ?? '[]');
    return Array.isArray(names) ? names.filter((name) => typeof name === 'string') : [];
  } catch {
    return [];
  }
}

function noteOwed(names: readonly string[]): void {
  try {
    if (names.length > 0) localStorage.setItem(OWED_DELETIONS_KEY, JSON.stringify([...new Set(names)]));
    else localStorage.removeItem(OWED_DELETIONS_KEY);
  } catch {
    // Without local storage, a blocked deletion still runs as soon as the other tab closes the database.
  }
}
