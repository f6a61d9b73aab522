import { deleteFolded, listFoldedKeys, readFolded, writeFolded } from '#src/core/store/fold-cache.ts';

/** Limits the number of folded values with a prefix. Adding one deletes the least recently written. */
export class KvRecencyIndex {
  readonly #prefix: string;
  readonly #indexKey: string;
  readonly #cap: number;
  #order: Promise<string[]> | undefined;
  #turn: Promise<void> = Promise.resolve();

  constructor(prefix: string, indexKey: string, cap: number) {
    this.#prefix = prefix;
    this.#indexKey = indexKey;
    this.#cap = cap;
  }

  /** The keys, most recently written first. */
  load(): Promise<string[]> {
    return (this.#order ??= this.#read());
  }

  /** Call this after each write of a value. Never rejects. */
  touch(key: string): Promise<void> {
    const turn = this.#turn.then(() => this.#moveFirst(key)).catch(() => {});
    this.#turn = turn;
    return turn;
  }

  /** Clears the index from memory. */
  reset(): void {
    this.#order = undefined;
    this.#turn = Promise.resolve();
  }

  async #moveFirst(key: string): Promise<void> {
    const order = await this.load();
    if (order[0] === key && order.length <= this.#cap) return;
    const next = [key, ...order.filter((other) => other !== key)];
    const kept = next.slice(0, this.#cap);
    this.#order = Promise.resolve(kept);
    await Promise.all(next.slice(this.#cap).map(deleteFolded));
    await writeFolded(this.#indexKey, kept);
  }

  async #read(): Promise<string[]> {
    const stored = await readFolded<unknown>(this.#indexKey);
    // Older builds didn't store an index.
    return Array.isArray(stored)
      ? stored.filter((key) => typeof key === 'string')
      : listFoldedKeys(this.#prefix).catch(() => []);
  }
}
