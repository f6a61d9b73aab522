import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import { wasAskedFor } from '../relay/filter-limit.ts';

/** Events may reach a relay a moment after they were dated. */
const OVERLAP_SECS = 10;

/** Where an answer was cut off, in unix seconds: what is as old as `untilSecs` is missing, and all since `sinceSecs`. */
interface Cut {
  readonly untilSecs: number;
  readonly sinceSecs: number;
}

/**
 * Goes on with stored events where the last answer was cut off. Relays send the newest first, so the same question would
 * bring the same events, and a relay that cuts off long answers would never come to the older ones.
 */
export class CatchUp {
  readonly #cuts = new Map<NostrFilter, Cut>();
  /** The date of the last event of each filter; not a number when the events came in another order. */
  readonly #reached = new Map<NostrFilter, number>();
  #askedSecs = 0;
  #newestSecs = 0;

  /** The date of the newest event of all answers so far; 0 when there was none. */
  get newestSecs(): number {
    return this.#newestSecs;
  }

  /** `shaped` are the filters as they are asked when nothing was cut off. */
  ask(filters: readonly NostrFilter[], shaped: readonly NostrFilter[], nowSecs: number): NostrFilter[] {
    this.#askedSecs = nowSecs;
    this.#reached.clear();
    const older: NostrFilter[] = [];
    const newer = shaped.map((filter, index) => {
      const cut = this.#cuts.get(filters[index]!);
      if (!cut) return filter;
      older.push({ ...filter, until: cut.untilSecs });
      return { ...filter, since: cut.sinceSecs };
    });
    for (const [index, { limit }] of shaped.entries()) {
      if (limit === undefined) this.#reached.set(filters[index]!, Infinity);
    }
    return [...newer, ...older];
  }

  /** A stored event has come. */
  note(event: NostrEvent): void {
    this.#newestSecs = Math.max(this.#newestSecs, event.created_at);
    if (event.created_at >= this.#askedSecs) return; // written while the relay was answering
    const [filter, another] = [...this.#reached.keys()].filter((asked) => wasAskedFor(event, [asked]));
    if (!filter || another) return;
    const isInOrder = event.created_at <= (this.#reached.get(filter) ?? Infinity);
    this.#reached.set(filter, isInOrder ? event.created_at : Number.NaN);
  }

  /** The answer ended too early. */
  cutOff(): void {
    for (const [filter, secs] of this.#reached) {
      const before = this.#cuts.get(filter)?.untilSecs ?? Infinity;
      if (Number.isNaN(secs)) this.#cuts.delete(filter);
      else if (secs <= before && secs !== Infinity) {
        this.#cuts.set(filter, { untilSecs: secs, sinceSecs: this.#askedSecs - OVERLAP_SECS });
      }
    }
  }

  /** All has come, or all has to come again. */
  reset(): void {
    this.#cuts.clear();
    this.#reached.clear();
    this.#newestSecs = 0;
  }
}
