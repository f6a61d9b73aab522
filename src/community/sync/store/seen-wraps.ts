// Remembers stream wraps that have been opened and stored. Every relay sends them again, and opening them is expensive.
import { BoundedSet } from '#src/core/bounded-set.ts';
import { FORMER_SEEN_WRAPS, SEEN_WRAPS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { ChunkedIdLog } from '#src/core/relay/chunked-id-log.ts';
import { deleteFolded, readFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';

const CHUNK_IDS = 256;
const FLUSH_MS = 5_000;

/** A persistent set of wrap ids. When it is full, the oldest are dropped. */
export class WrapIdSet {
  readonly #options: { readonly prefix: string; readonly formerName: string; readonly chunks: number };
  #ids: BoundedSet<string>;
  #log: ChunkedIdLog | undefined;
  #loading: Promise<void> | undefined;

  /** `formerName`: the folded value in which older builds stored the ids. */
  constructor(options: { readonly prefix: string; readonly formerName: string; readonly chunks: number }) {
    this.#options = options;
    this.#ids = this.#latest();
  }

  /** Resolves when the stored ids have been loaded. `has` needs that. */
  ready(): Promise<void> {
    return (this.#loading ??= this.#load());
  }

  has(id: string): boolean {
    return this.#ids.has(id);
  }

  add(ids: Iterable<string>): void {
    for (const id of ids) if (this.#ids.addNew(id)) this.#openLog().add(id);
  }

  /** Clears the set from memory without storing pending ids, because the device may just have been wiped. */
  reset(): void {
    this.#ids = this.#latest();
    this.#log = undefined;
    this.#loading = undefined;
  }

  #openLog(): ChunkedIdLog {
    if (this.#log) return this.#log;
    const { prefix, chunks } = this.#options;
    const options = { prefix, idChars: 64, chunkIds: CHUNK_IDS, keepChunks: chunks, flushMs: FLUSH_MS };
    const log: ChunkedIdLog = new ChunkedIdLog(() => {
      if (this.#log !== log) throw new Error('These ids belong to an account that has left');
      return getLocalDb().kv;
    }, options);
    this.#log = log;
    return log;
  }

  async #load(): Promise<void> {
    const log = this.#openLog();
    const kept = await log.load();
    if (this.#log !== log) return;
    // Ids added in the meantime are the newest.
    this.#ids = this.#latest([...kept, ...this.#ids]);
    const former = await readFolded<unknown>(this.#options.formerName);
    if (Array.isArray(former)) {
      this.add(former.filter((id) => typeof id === 'string'));
      await deleteFolded(this.#options.formerName);
    }
  }

  #latest(ids?: Iterable<string>): BoundedSet<string> {
    return new BoundedSet(CHUNK_IDS * this.#options.chunks, ids);
  }
}

const seen = new WrapIdSet({ prefix: SEEN_WRAPS_PREFIX, formerName: FORMER_SEEN_WRAPS, chunks: 64 });

export async function filterUnseenPlaneWraps<Wrap extends { readonly id: string }>(
  wraps: readonly Wrap[],
): Promise<Wrap[]> {
  await seen.ready();
  return wraps.filter(({ id }) => !seen.has(id));
}

/** Only call this for wraps whose content is stored, because they are never opened again. */
export const markPlaneWrapsSeen = (ids: Iterable<string>): void => seen.add(ids);

export const resetSeenWraps = (): void => seen.reset();
