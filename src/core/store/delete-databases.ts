// A database that another tab holds open can't be deleted at once. Its name is noted until it is really gone.
import { sleep } from '../clock.ts';
import { OWED_DELETIONS_KEY } from '../names/storage-keys.ts';

/**
 * Other tabs let go as soon as their running transactions end; a tab that hangs must not hold up a logout. Browsers say
 * that it does only to the first who asks, so nobody waits longer than this.
 */
export const LONGEST_WAIT_MS = 2000;

/** Deletes databases, and waits only a moment for those that are held open: the next start finishes them. */
export async function deleteDatabases(names: readonly string[]): Promise<void> {
  const owed = [...new Set(names)];
  noteOwed([...readOwed(), ...owed]);
  await Promise.all(owed.map(deleteDatabase));
}

/** Asks for what earlier deletions have left. Whoever opens such a database afterwards finds it empty. */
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
  return deleted.catch(() => {}); // A browser that refuses the request leaves the name noted.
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
    // Without local storage a deletion that another tab blocks still runs as soon as that tab lets go.
  }
}
