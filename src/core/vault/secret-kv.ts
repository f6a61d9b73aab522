import type { KvEntry, KvStore } from '../contracts/store.ts';
import { SerialTasks } from '../run-serial-by-key.ts';
import { isSealed, openSecret, sealSecret } from './vault.ts';
import { VaultError } from './vault-error.ts';

/** The unfinished tasks of each store. */
const tasksOf = new WeakMap<KvStore, SerialTasks>();

/**
 * The same store with encrypted values; the keys stay readable. Plain values of older builds are returned as they are.
 * A value whose encryption key is gone counts as absent. While the system's secret store is locked, reads reject
 * instead, so that callers don't mistake an existing secret for a missing one and overwrite it.
 */
export function secretKv(kv: KvStore): KvStore {
  // Sealing takes longer for some values than for others, so without this order an older value could be stored last.
  const tasks = tasksOf.get(kv) ?? new SerialTasks();
  tasksOf.set(kv, tasks);
  return {
    get: (key) => tasks.run(key, async () => openValue(await kv.get(key))),
    set: (key, value) => tasks.run(key, async () => kv.set(key, await sealSecret(JSON.stringify(value ?? null)))),
    delete: (key) => tasks.run(key, () => kv.delete(key)),
    async list(selector, options) {
      await tasks.ended();
      const entries = await kv.list(selector, options);
      const opened = await Promise.all(
        entries.map(async ({ key, value }): Promise<KvEntry> => ({ key, value: await openValue(value) })),
      );
      return opened.filter(({ value }) => value !== undefined);
    },
  };
}

async function openValue(stored: unknown): Promise<unknown> {
  if (typeof stored !== 'string' || !isSealed(stored)) return stored;
  try {
    return JSON.parse(await openSecret(stored));
  } catch (error) {
    if (error instanceof VaultError && error.code === 'unreadable') return undefined;
    throw error;
  }
}
