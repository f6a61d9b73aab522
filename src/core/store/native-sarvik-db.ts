import type { DbUsage, SarvikDB } from '../contracts/store.ts';
import { perfMark, perfTimed } from '../debug/performance-timeline.ts';
import { NativeKvStore } from './native-kv-store.ts';
import { NativeRumorStore } from './native-rumor-store.ts';
import { phoneDbBridge, type SarvikDbBridge } from './sarvik-db-bridge.ts';
import { tenantUsage } from './database-usage.ts';

/** The device database of the phone and desktop shells. The shell indexes the search terms itself. */
export class NativeSarvikDB implements SarvikDB {
  readonly kv: NativeKvStore;
  readonly #bridge: SarvikDbBridge;
  readonly #tenants = new Map<string, NativeRumorStore>();

  constructor(bridge: SarvikDbBridge = phoneDbBridge()) {
    this.#bridge = bridge;
    this.kv = new NativeKvStore(bridge);
  }

  tenant(id: string): NativeRumorStore {
    let store = this.#tenants.get(id);
    if (!store) {
      perfMark('db.tenant open', id);
      store = new NativeRumorStore(this.#bridge, id);
      this.#tenants.set(id, store);
    }
    return store;
  }

  async tenantIds(): Promise<string[]> {
    const { tenants } = await this.#bridge.tenants();
    return JSON.parse(tenants) as string[];
  }

  async dropTenant(id: string): Promise<void> {
    await this.tenant(id).remove([{}]);
  }

  async forget(ids: readonly string[]): Promise<void> {
    if (ids.length === 0) return;
    await perfTimed('db.forget', () => this.#bridge.forget({ ids: JSON.stringify(ids) }));
  }

  async usage(): Promise<DbUsage> {
    try {
      const { usage } = await this.#bridge.usage();
      return JSON.parse(usage) as DbUsage;
    } catch {
      return { tenants: await tenantUsage(this) };
    }
  }

  async wipe(): Promise<void> {
    await this.#bridge.wipe();
  }

  close(): void {
    // The shell keeps its database open.
  }
}
