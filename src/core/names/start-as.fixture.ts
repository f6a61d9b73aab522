import { vi } from 'vitest';

/**
 * For tests: what is imported from now on runs on a device of this name, with its own memory and its own storage. Under
 * the same name the same device starts again.
 */
export function startAs(name: string): void {
  vi.resetModules();
  vi.doMock('#src/core/names/databases.ts', async (load) => ({
    ...(await load<object>()),
    KV_DATABASE: `${name}:kv`,
    VAULT_DATABASE: `${name}:vault`,
    PUSH_STATE_DATABASE: `${name}:push`,
    WIRE_BUS_CHANNEL: `${name}:bus`,
    tenantDatabaseName: (id: string) => `${name}:t:${id}`,
  }));
  vi.doMock('#src/core/names/storage-keys.ts', async (load) => ({
    ...(await load<object>()),
    LOGIN_KEY: `${name}:login`,
    ACTIVE_PUBKEY_KEY: `${name}:pubkey`,
    chatSnapshotStorageKey: (chat: string) => `${name}:chat:${chat}`,
    dmPullFloorKey: (pubkey: string, relays: string) => `${name}:floor:${pubkey}:${relays}`,
    dmSyncedKey: (protocol: string) => `${name}:synced:${protocol}`,
  }));
}

/**
 * All that the page of this device loads by itself. What came later would run on the device that starts next, and so does
 * what is asked for again, unless `isKept`.
 */
export async function loadPageParts(isKept = false): Promise<void> {
  const { setNeededLoader, takePageParts } = await import('../waves.ts');
  const loaded = new Map<unknown, Promise<unknown>>();
  for (let parts = takePageParts(); parts.length > 0; parts = takePageParts()) {
    for (const load of parts) loaded.set(load, load());
    await Promise.all(loaded.values());
  }
  if (isKept) setNeededLoader(<Module>(load: () => Promise<Module>) => (loaded.get(load) as Promise<Module>) ?? load());
}
