import { vi } from 'vitest';

/**
 * For tests: modules imported from now on run on a simulated device with this name, with its own memory and storage.
 * Calling it again with the same name restarts that device.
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
    dmPullFloorKey: (pubkey: string, relays: string) => `${name}:floor:${pubkey}:${relays}`,
    dmSyncedKey: (protocol: string) => `${name}:synced:${protocol}`,
  }));
}

/**
 * Loads everything that the page of this device would load by itself. Later imports would run on the next simulated
 * device; `isKept` avoids that for parts that are already loaded.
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
