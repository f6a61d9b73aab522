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
/** Moved last, because it contains the list of the others. */
const FORMER_KV = `${FORMER_DATABASE_PREFIX}kv`;

/** A browser may suspend the tab that is moving them. */
const MAX_WAIT_MS = 30_000;

/**
 * All tabs wait until one of them has moved the databases, because otherwise they would find the new ones half empty.
 */
export async function moveInOneTab(): Promise<void> {
  const { locks } = globalThis.navigator ?? {};
  if (!locks) return moveAll();
  let hasBegun = false;
  const begin = () => {
    hasBegun = true;
    return moveAll();
  };
  try {
    await locks.request(FORMER_DATABASES_LOCK, { signal: AbortSignal.timeout(MAX_WAIT_MS) }, begin);
  } catch (error) {
    if (hasBegun) throw error;
    await locks.request(FORMER_DATABASES_LOCK, { steal: true }, begin);
  }
}

/** Databases that another tab has moved meanwhile don't exist any more. */
async function moveAll(): Promise<void> {
  const names = await listLegacyDatabases();
  const last = names.filter((name) => name === FORMER_KV);
  for (const name of [...names.filter((other) => other !== FORMER_KV), ...last]) {
    await move(name).catch(() => {}); // The others can still be moved.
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
