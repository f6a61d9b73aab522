// Moves the databases of earlier builds to their current names. They must not be opened before this has settled.
import { isFormerDatabase } from '#src/core/names/databases.ts';

let renaming: Promise<void> | undefined;

/** Runs once per page. Never rejects: databases that can't be moved now are tried again at the next start. */
export const renameLegacyDatabases = (): Promise<void> => (renaming ??= moveAny().catch(() => {}));

async function moveAny(): Promise<void> {
  if (typeof indexedDB === 'undefined' || !(await mayHaveFormerDatabases())) return;
  await (await import('./move-former-databases.ts')).moveInOneTab();
}

async function mayHaveFormerDatabases(): Promise<boolean> {
  try {
    return (await indexedDB.databases()).some(({ name = '' }) => isFormerDatabase(name));
  } catch {
    return true; // Not every browser can list databases.
  }
}
