// The device database in a browser: one event database per tenant, and one for all key-value data.
import type { DbUsage, SarvikDB, TermOptions } from '../contracts/store.ts';
import { perfMark, perfTimed } from '../debug/performance-timeline.ts';
import { KV_DATABASE, tenantDatabaseName } from '../names/databases.ts';
import { deleteDatabases } from './delete-databases.ts';
import { ForgottenIds } from './forgotten-ids.ts';
import { IndexedDBKvStore, type OnKvCreated } from './indexed-db-kv-store.ts';
import { IndexedDBRumorStore } from './indexed-db-rumor-store.ts';

export class IndexedDBSarvikDB implements SarvikDB {
  readonly kv: IndexedDBKvStore;
  readonly #tenants = new Map<string, IndexedDBRumorStore>();
  readonly #forgotten = new ForgottenIds({
    readStored: () => this.kv.removedIds(),
    onForgottenElsewhere: (ids) => void this.#removeFrom([...this.#tenants.keys()], ids).catch(() => {}),
  });

  constructor(onCreated?: OnKvCreated) {
    this.kv = new IndexedDBKvStore(KV_DATABASE, onCreated);
  }

  tenant(id: string, { terms, termsGeneration = 0 }: TermOptions = {}): IndexedDBRumorStore {
    let store = this.#tenants.get(id);
    if (!store) {
      perfMark('db.tenant open', id);
      store = new IndexedDBRumorStore(tenantDatabaseName(id), id, (ids) => this.#forgotten.among(ids));
      this.#tenants.set(id, store);
      void this.kv.rememberTenant(id);
    }
    if (terms) {
      store.installTerms(terms, {
        isTermed: () => this.kv.isTermed(id, termsGeneration),
        setTermed: () => this.kv.setTermed(id, termsGeneration),
      });
    }
    return store;
  }

  async tenantIds(): Promise<string[]> {
    return [...new Set([...(await this.kv.knownTenants()), ...this.#tenants.keys()])];
  }

  async dropTenant(id: string): Promise<void> {
    this.#tenants.get(id)?.close();
    this.#tenants.delete(id);
    await deleteDatabases([tenantDatabaseName(id)]);
    await this.kv.forgetTenant(id);
  }

  async forget(ids: readonly string[]): Promise<void> {
    const forgotten = [...new Set(ids)].filter(Boolean);
    if (forgotten.length === 0) return;
    await perfTimed('db.forget', async () => {
      // From now on no tenant stores these events; those being written are deleted with the rest.
      await this.#forgotten.add(forgotten, () => this.kv.addRemoved(forgotten));
      await this.#removeFrom(await this.tenantIds(), forgotten);
    });
  }

  async usage(): Promise<DbUsage> {
    const { tenantUsage } = await import('./database-usage.ts');
    const [tenants, kv] = await Promise.all([tenantUsage(this), this.kv.usage()]);
    return { tenants, kv };
  }

  close(): void {
    for (const store of this.#tenants.values()) store.close();
    this.#tenants.clear();
    this.#forgotten.close();
    this.kv.close();
  }

  async #removeFrom(tenants: readonly string[], ids: readonly string[]): Promise<void> {
    await Promise.all([...this.#tenants.values()].map((store) => store.quiesce()));
    await Promise.all(tenants.map((id) => this.tenant(id).remove([{ ids }])));
  }
}
