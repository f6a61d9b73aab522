// Moves the databases of earlier builds to their present names. Nothing may open those before it has settled.
import { FORMER_DATABASE_PREFIX, FORMER_DATABASES_LOCK } from '#src/core/names/databases.ts';
import {
  copyStorePages,
  listLegacyDatabases,
  openCopyTarget,
  openExistingDatabase,
  readStoreSchemas,
} from '#src/core/store/legacy-databases.ts';

const FORMER_WORD = 'sarvik';
const PRESENT_WORD = 'ostrel';
/** Lists the others, so it goes last. */
const FORMER_KV = `${FORMER_DATABASE_PREFIX}kv`;

let renaming: Promise<void> | undefined;

/** Once a page. It never fails: what can't be moved now stays for the next start. */
export const renameLegacyDatabases = (): Promise<void> => (renaming ??= inOneTab(moveAll).catch(() => {}));

/** Two tabs would copy over each other. */
async function inOneTab(work: () => Promise<void>): Promise<void> {
  if (globalThis.navigator?.locks) await navigator.locks.request(FORMER_DATABASES_LOCK, work);
  else await work();
}

async function moveAll(): Promise<void> {
  if (typeof indexedDB === 'undefined') return;
  const names = await listLegacyDatabases();
  const last = names.filter((name) => name === FORMER_KV);
  for (const name of [...names.filter((other) => other !== FORMER_KV), ...last]) {
    await move(name).catch(() => {}); // Its neighbours can still move.
  }
}

async function move(name: string): Promise<void> {
  const source = await openExistingDatabase(name);
  if (!source) return;
  let target: IDBDatabase | undefined;
  try {
    const schemas = readStoreSchemas(source);
    target = await openCopyTarget(PRESENT_WORD + name.slice(FORMER_WORD.length), source.version, schemas);
    for (const { name: store } of schemas) await copyStorePages(source, target, store);
  } finally {
    source.close();
    target?.close();
  }
  indexedDB.deleteDatabase(name);
}
