// Databases of earlier builds move to their present names. Nothing may open those before it has settled.
import { isFormerDatabase } from '#src/core/names/databases.ts';

let renaming: Promise<void> | undefined;

/** Once a page. It never fails: what can't be moved now stays for the next start. */
export const renameLegacyDatabases = (): Promise<void> => (renaming ??= moveAny().catch(() => {}));

async function moveAny(): Promise<void> {
  if (typeof indexedDB === 'undefined' || !(await mayHaveFormerDatabases())) return;
  await (await import('./move-former-databases.ts')).moveInOneTab();
}

async function mayHaveFormerDatabases(): Promise<boolean> {
  try {
    return (await indexedDB.databases()).some(({ name = '' }) => isFormerDatabase(name));
  } catch {
    return true; // Not every browser lists them.
  }
}
