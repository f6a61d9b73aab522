import type { NostrEvent, NostrFilter, Rumor } from '../contracts/events.ts';
import type { QueryOptions, RumorStore } from '../contracts/store.ts';
import { perfSample, perfTimed } from '../debug/performance-timeline.ts';
import { toRumor } from './event-layout.ts';
import type { SarvikDbBridge } from './sarvik-db-bridge.ts';
import { tenantLabel } from './tenants.ts';
import { WrittenIdSet } from './written-id-set.ts';

interface Batch {
  readonly rumors: Rumor[];
  readonly sent: Promise<void>;
  settle(result: Promise<void>): void;
}

/**
 * The events of one tenant in a shell's database. Each call to the shell is expensive, so writes made at the same
 * moment are sent together.
 */
export class NativeRumorStore implements RumorStore {
  readonly #bridge: SarvikDbBridge;
  readonly #tenantId: string;
  readonly #label: string;
  readonly #written = new WrittenIdSet();
  /** Collects writes until it is sent. */
  #open: Batch | undefined;
  /** The newest batch. When it has been sent, so have all before it. */
  #newest: Batch | undefined;
  #draining = false;

  constructor(bridge: SarvikDbBridge, tenantId: string) {
    this.#bridge = bridge;
    this.#tenantId = tenantId;
    this.#label = tenantLabel(tenantId);
  }

  event(event: Rumor | NostrEvent): Promise<void> {
    if (this.#written.has(event.id)) {
      perfSample(`db.write ${this.#label} (skipped)`, 0, 1, 'events');
      return Promise.resolve();
    }
    if (!this.#open) this.#newest = this.#open = openBatch();
    this.#open.rumors.push(toRumor(event));
    if (!this.#draining) {
      this.#draining = true;
      queueMicrotask(() => void this.#drain());
    }
    return this.#open.sent;
  }

  async query(filters: readonly NostrFilter[], { signal }: QueryOptions = {}): Promise<Rumor[]> {
    await this.#writesSent(signal);
    const { rumors } = await perfTimed(`db.query ${this.#label}`, () => this.#bridge.query(this.#payload(filters)));
    signal?.throwIfAborted();
    const parse = async () => JSON.parse(rumors) as Rumor[];
    return perfTimed(`db.parse ${this.#label}`, parse, (rows) => rows.length);
  }

  async count(
    filters: readonly NostrFilter[],
    { signal }: QueryOptions = {},
  ): Promise<{ count: number; approximate: boolean }> {
    await this.#writesSent(signal);
    const answer = await perfTimed(`db.count ${this.#label}`, () => this.#bridge.count(this.#payload(filters)));
    return { count: answer.count, approximate: answer.approximate ?? false };
  }

  async remove(filters: readonly NostrFilter[], { signal }: QueryOptions = {}): Promise<void> {
    await this.#writesSent(signal);
    // Deleted events may be written again.
    this.#written.clear();
    await perfTimed(`db.remove ${this.#label}`, () => this.#bridge.remove(this.#payload(filters)));
  }

  #payload(filters: readonly NostrFilter[]) {
    return { tenant: this.#tenantId, filters: JSON.stringify(filters) };
  }

  async #drain(): Promise<void> {
    for (let batch = this.#open; batch; batch = this.#open) {
      this.#open = undefined;
      const sending = this.#send(batch.rumors);
      batch.settle(sending);
      await sending.catch(() => {});
    }
    this.#draining = false;
  }

  async #send(rumors: readonly Rumor[]): Promise<void> {
    const payload = { tenant: this.#tenantId, rumors: JSON.stringify(rumors) };
    await perfTimed(
      `db.write ${this.#label}`,
      () => this.#bridge.event(payload),
      () => rumors.length,
    );
    for (const { id } of rumors) this.#written.add(id);
  }

  /** Readers see everything written before, unless their signal ends the wait. */
  async #writesSent(signal?: AbortSignal): Promise<void> {
    signal?.throwIfAborted();
    if (!this.#draining || !this.#newest) return;
    const sent = this.#newest.sent.catch(() => {});
    if (!signal) return sent;
    await new Promise<void>((resolve, reject) => {
      const abort = () => reject(signal.reason);
      signal.addEventListener('abort', abort, { once: true });
      void sent.then(() => {
        signal.removeEventListener('abort', abort);
        resolve();
      });
    });
  }
}

function openBatch(): Batch {
  let settle: Batch['settle'] = () => {};
  const sent = new Promise<void>((resolve) => {
    settle = resolve;
  });
  // Every writer gets the error, but there may be none left that listens.
  sent.catch(() => {});
  return { rumors: [], sent, settle };
}
