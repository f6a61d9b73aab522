// Stream wraps that have been opened and stored. Every relay sends them again, and opening one is what reading costs.
import { BoundedSet } from '#src/core/bounded-set.ts';
import { FORMER_SEEN_WRAPS, SEEN_WRAPS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { ChunkedIdLog } from '#src/core/relay/chunked-id-log.ts';
import { deleteFolded, readFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';

const CHUNK_IDS = 256;
const FLUSH_MS = 5_000;

/** Ids of wraps that outlive the page; beyond its size the oldest go. */
export class WrapIdSet {
  readonly #options: { readonly prefix: string; readonly formerName: string; readonly chunks: number };
  #ids: BoundedSet<string>;
  #log: ChunkedIdLog | undefined;
  #loading: Promise<void> | undefined;

  /** `formerName` is the folded value in which older builds kept the ids. */
  constructor(options: { readonly prefix: string; readonly formerName: string; readonly chunks: number }) {
    this.#options = options;
    this.#ids = this.#latest();
  }

  /** Resolves when `has` knows what was kept. */
  ready(): Promise<void> {
    return (this.#loading ??= this.#load());
  }

  has(id: string): boolean {
    return this.#ids.has(id);
  }

  add(ids: Iterable<string>): void {
    for (const id of ids) if (this.#ids.addNew(id)) this.#openLog().add(id);
  }

  /** Forgets what is in memory. What was not stored yet stays unstored: the device may just have been wiped. */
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
    // What came meanwhile is the newest.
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

/** For wraps whose content is stored, and for no others: nobody opens them again. */
export const markPlaneWrapsSeen = (ids: Iterable<string>): void => seen.add(ids);

export const resetSeenWraps = (): void => seen.reset();
