// Databases of earlier builds move to their present names. Nothing may open those before it has settled.
import { FORMER_DATABASES_LOCK, isFormerDatabase } from '#src/core/names/databases.ts';

let renaming: Promise<void> | undefined;

/** Once a page. It never fails: what can't be moved now stays for the next start. */
export const renameLegacyDatabases = (): Promise<void> => (renaming ??= inOneTab(moveAny).catch(() => {}));

/** Two tabs would copy over each other. */
async function inOneTab(work: () => Promise<void>): Promise<void> {
  if (globalThis.navigator?.locks) await navigator.locks.request(FORMER_DATABASES_LOCK, work);
  else await work();
}

async function moveAny(): Promise<void> {
  if (typeof indexedDB === 'undefined' || !(await mayHaveFormerDatabases())) return;
  await (await import('./move-former-databases.ts')).moveFormerDatabases();
}

async function mayHaveFormerDatabases(): Promise<boolean> {
  try {
    return (await indexedDB.databases()).some(({ name = '' }) => isFormerDatabase(name));
  } catch {
    return true; // Not every browser lists them.
  }
}
