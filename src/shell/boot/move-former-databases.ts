import { FORMER_DATABASE_PREFIX } from '#src/core/names/databases.ts';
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

export async function moveFormerDatabases(): Promise<void> {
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
