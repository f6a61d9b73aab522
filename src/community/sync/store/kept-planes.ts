// Caches stored entries. A community can have thousands, and reading all of them for each new one would be very slow.
import type { CommunityId, EventId } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';

interface PlaneReads {
  /** How many the store has. */
  readonly count: () => Promise<number>;
  readonly readAll: () => Promise<PlainRumor[]>;
  /** Otherwise, entries that another tab has added can be missing until this tab has stored its own. */
  readonly isNewest: boolean;
}

class KeptPlane {
  #rumors: readonly PlainRumor[] | undefined;
  #ids = new Set<EventId>();
  /** Stored by this tab since `#rumors` were read. */
  #added: PlainRumor[] = [];
  /** How many this tab is storing. */
  #storing = 0;
  #reading: Promise<void> | undefined;
  /** Stored by this tab while it reads all of them. The store may have answered before. */
  #meanwhile: PlainRumor[] = [];

  beginStoring(rumors: readonly PlainRumor[]): () => void {
    this.#storing += rumors.length;
    return () => {
      this.#storing -= rumors.length;
      if (this.#reading) this.#meanwhile.push(...rumors);
      if (this.#rumors) this.#add(rumors);
    };
  }

  async read({ count, isNewest, readAll }: PlaneReads): Promise<readonly PlainRumor[]> {
    // It can have begun before the last entries were stored. Its failure is its caller's.
    await this.#reading?.catch(() => {});
    if (!(await this.#isWhole(count, isNewest))) await (this.#reading ??= this.#readAll(readAll));
    if (this.#added.length > 0) this.#rumors = [...this.#added.splice(0), ...this.#rumors!];
    return this.#rumors!;
  }

  /** If the store has more than this tab has read and stored, another tab has added some. */
  async #isWhole(count: () => Promise<number>, isNewest: boolean): Promise<boolean> {
    if (!this.#rumors) return false;
    const least = this.#ids.size;
    const stored = await count();
    return stored >= least && stored <= this.#ids.size + (isNewest ? 0 : this.#storing);
  }

  async #readAll(readAll: () => Promise<PlainRumor[]>): Promise<void> {
    this.#meanwhile = [];
    try {
      const rumors = await readAll();
      this.#rumors = rumors;
      this.#ids = new Set(rumors.map(({ rumorId }) => rumorId));
      this.#added = [];
      this.#add(this.#meanwhile);
    } finally {
      this.#reading = undefined;
    }
  }

  #add(rumors: readonly PlainRumor[]): void {
    for (const rumor of rumors) {
      if (this.#ids.has(rumor.rumorId)) continue;
      this.#ids.add(rumor.rumorId);
      this.#added.push(rumor);
    }
  }
}

const kept = new Map<CommunityId, Map<string, KeptPlane>>();

function keptPlane(communityIdHex: CommunityId, plane: string): KeptPlane {
  let ofCommunity = kept.get(communityIdHex);
  if (!ofCommunity) kept.set(communityIdHex, (ofCommunity = new Map()));
  let known = ofCommunity.get(plane);
  if (!known) ofCommunity.set(plane, (known = new KeptPlane()));
  return known;
}

/** Call this before storing rumors, and the returned function afterwards. */
export const beginStoring = (communityIdHex: CommunityId, plane: string, rumors: readonly PlainRumor[]): (() => void) =>
  keptPlane(communityIdHex, plane).beginStoring(rumors);

export const forgetKeptPlanes = (communityIdHex: CommunityId): void => void kept.delete(communityIdHex);
export const resetKeptPlanes = (): void => kept.clear();

/** Returns the same array while its content is unchanged. */
export const readKeptPlane = (
  communityIdHex: CommunityId,
  plane: string,
  reads: PlaneReads,
): Promise<readonly PlainRumor[]> => keptPlane(communityIdHex, plane).read(reads);
