import type { Release } from '../contracts/release.ts';
import type { KvEntry, KvSelector, SharedKvStore } from '../contracts/store.ts';
import { perfTimed } from '../debug/performance-timeline.ts';
import { resolveKvSelector } from './kv-selector.ts';
import type { SarvikDbBridge } from './sarvik-db-bridge.ts';

type WireOperation =
  | { readonly op: 'get' | 'delete'; readonly key: string }
  | { readonly op: 'set'; readonly key: string; readonly value: string }
  | ({ readonly op: 'list'; readonly limit?: number; readonly reverse?: boolean } & KvSelector);

interface Operation {
  readonly wire: WireOperation;
  /** Later operations must wait for the write of this one. */
  readonly isUpdate?: boolean;
  answer(slot: unknown): void;
  fail(error: unknown): void;
}

/** The key-value store of a shell. Operations requested at the same moment are sent together. */
export class NativeKvStore implements SharedKvStore {
  readonly #bridge: SarvikDbBridge;
  readonly #pending: Operation[] = [];
  #draining = false;

  constructor(bridge: SarvikDbBridge) {
    this.#bridge = bridge;
  }

  get(key: string): Promise<unknown> {
    return perfTimed('kv.get', () => this.#read({ op: 'get', key }, parseValue, undefined));
  }

  set(key: string, value: unknown): Promise<void> {
    return perfTimed('kv.set', () => this.#write(writeOf(key, value ?? null)));
  }

  async setMany(entries: readonly KvEntry[]): Promise<void> {
    await Promise.all(entries.map(({ key, value }) => this.set(key, value)));
  }

  delete(key: string): Promise<void> {
    return perfTimed('kv.delete', () => this.#write(writeOf(key, undefined)));
  }

  async list(selector: KvSelector, options: { limit?: number; reverse?: boolean } = {}): Promise<KvEntry[]> {
    if (resolveKvSelector(selector).empty) return [];
    const listed = () => this.#read({ op: 'list', ...selector, ...options }, parseEntries, []);
    return perfTimed('kv.list', listed, ({ length }) => length, 'entries');
  }

  update(key: string, change: (value: unknown) => unknown): Promise<unknown> {
    const update = (resolve: (value: unknown) => void, fail: (error: unknown) => void) => {
      const answer = (slot: unknown) => {
        const before = parseValue(slot);
        const value = change(before);
        if (value === before) return resolve(value);
        this.#pending.unshift({ wire: writeOf(key, value), answer: () => resolve(value), fail });
      };
      this.#add({ wire: { op: 'get', key }, isUpdate: true, answer, fail });
    };
    return perfTimed('kv.update', () => new Promise(update));
  }

  /** A shell has only one page. */
  watch = (): Release => () => {};

  #read<T>(wire: WireOperation, parse: (slot: unknown) => T, none: T): Promise<T> {
    return new Promise((resolve) => {
      this.#add({ wire, answer: (slot) => resolve(parse(slot)), fail: () => resolve(none) });
    });
  }

  #write(wire: WireOperation): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#add({ wire, answer: () => resolve(), fail: reject });
    });
  }

  #add(operation: Operation): void {
    this.#pending.push(operation);
    if (this.#draining) return;
    this.#draining = true;
    queueMicrotask(() => void this.#drain());
  }

  async #drain(): Promise<void> {
    while (this.#pending.length > 0) {
      const update = this.#pending.findIndex(({ isUpdate }) => isUpdate);
      const operations = this.#pending.splice(0, update < 0 ? this.#pending.length : update + 1);
      const { wires, slots } = shareReads(operations);
      try {
        const { results } = await perfTimed(
          'kv.ops',
          () => this.#bridge.kvOps({ ops: JSON.stringify(wires) }),
          () => wires.length,
          'operations',
        );
        const answers = JSON.parse(results) as unknown[];
        operations.forEach((operation, index) => operation.answer(answers[slots[index] ?? -1]));
      } catch (error) {
        for (const operation of operations) operation.fail(error);
      }
    }
    this.#draining = false;
  }
}

const writeOf = (key: string, value: unknown): WireOperation =>
  value === undefined ? { op: 'delete', key } : { op: 'set', key, value: JSON.stringify(value) ?? 'null' };

/** Reads of one key share a slot until the key is written. */
function shareReads(operations: readonly Operation[]): { wires: WireOperation[]; slots: number[] } {
  const wires: WireOperation[] = [];
  const reads = new Map<string, number>();
  const slots = operations.map(({ wire }) => {
    const shared = wire.op === 'get' ? reads.get(wire.key) : undefined;
    if (shared !== undefined) return shared;
    const slot = wires.push(wire) - 1;
    if (wire.op === 'get') reads.set(wire.key, slot);
    else if (wire.op !== 'list') reads.delete(wire.key);
    return slot;
  });
  return { wires, slots };
}

function parseValue(text: unknown): unknown {
  if (typeof text !== 'string') return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function parseEntries(slot: unknown): KvEntry[] {
  if (!Array.isArray(slot)) return [];
  return slot.map(({ key, value }: { key: string; value: unknown }) => ({ key, value: parseValue(value) }));
}
