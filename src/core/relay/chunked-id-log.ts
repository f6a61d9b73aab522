import type { KvStore } from '../contracts/store.ts';
import { isDatabaseLost } from '../store/new-database.ts';

export interface ChunkedIdLogOptions {
  readonly prefix: string;
  /** The length of every id, in characters. */
  readonly idChars: number;
  readonly chunkIds: number;
  readonly keepChunks: number;
  readonly flushMs: number;
}

const SEQUENCE_DIGITS = 10;

/**
 * Remembers ids of equal length across page loads. They are stored in numbered chunks, so that a new id rewrites only
 * one small value and old ids are dropped chunk by chunk. Storage errors only make it forget ids.
 */
export class ChunkedIdLog {
  readonly capacity: number;
  readonly #kv: () => KvStore;
  readonly #options: ChunkedIdLogOptions;
  #sequence = 0;
  #openIds: string[] = [];
  #loading: Promise<string[]> | undefined;
  #loaded = false;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(kv: () => KvStore, options: ChunkedIdLogOptions) {
    this.#kv = kv;
    this.#options = options;
    this.capacity = options.chunkIds * options.keepChunks;
  }

  /** The stored ids, oldest first. Storage is read only once. */
  load(): Promise<string[]> {
    this.#loading ??= this.#read().then((ids) => {
      this.#loaded = true;
      if (this.#openIds.length > 0) this.flush();
      return ids;
    });
    return this.#loading;
  }

  add(id: string): void {
    const { idChars, chunkIds, flushMs } = this.#options;
    if (id.length !== idChars) return;
    this.#openIds.push(id);
    if (this.#openIds.length >= chunkIds) this.flush();
    else this.#timer ??= setTimeout(() => this.flush(), flushMs);
  }

  /** Writes new ids. Ids added before `load` has finished are written after it. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (!this.#loaded) return;
    if (isDatabaseLost()) this.#openIds = [];
    const { chunkIds, keepChunks } = this.#options;
    while (this.#openIds.length > 0) {
      const chunk = this.#openIds.slice(0, chunkIds);
      void this.#try((kv) => kv.set(this.#keyOf(this.#sequence), chunk.join('')));
      if (chunk.length < chunkIds) return;
      this.#openIds = this.#openIds.slice(chunkIds);
      this.#sequence++;
      const tooOld = this.#sequence - keepChunks;
      if (tooOld >= 0) void this.#try((kv) => kv.delete(this.#keyOf(tooOld)));
    }
  }

  async clear(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#openIds = [];
    this.#sequence = 0;
    this.#loaded = true;
    this.#loading = Promise.resolve([]);
    await this.#try(async (kv) => {
      const entries = await kv.list({ prefix: this.#options.prefix });
      await Promise.all(entries.map(({ key }) => kv.delete(key)));
    });
  }

  async #read(): Promise<string[]> {
    const ids: string[] = [];
    await this.#try(async (kv) => {
      const { prefix, idChars, keepChunks } = this.#options;
      const chunks = (await kv.list({ prefix })).toSorted((a, b) => (a.key < b.key ? -1 : 1));
      const kept = chunks.slice(-keepChunks);
      for (const { key } of chunks.slice(0, -keepChunks)) void this.#try((store) => store.delete(key));
      const last = Number(kept.at(-1)?.key.slice(prefix.length));
      if (Number.isSafeInteger(last)) this.#sequence = last + 1;
      for (const { value } of kept) {
        if (typeof value !== 'string') continue;
        for (let start = 0; start + idChars <= value.length; start += idChars) {
          ids.push(value.slice(start, start + idChars));
        }
      }
    });
    return ids;
  }

  #keyOf(sequence: number): string {
    return this.#options.prefix + String(sequence).padStart(SEQUENCE_DIGITS, '0');
  }

  async #try(action: (kv: KvStore) => Promise<unknown>): Promise<void> {
    try {
      await action(this.#kv());
    } catch {
      // The ids only save work: without them it is done again.
    }
  }
}
