import type { NostrEvent } from '#src/core/contracts/events.ts';

const MOST_TOGETHER = 200;

interface WaitingGroup {
  readonly wraps: NostrEvent[];
  readonly taken: Promise<boolean>;
}

/**
 * Processes wraps together that have to wait for the same thing. New ones arrive one by one, and after a wait there can
 * be thousands.
 */
export class WaitingWraps {
  readonly #groups = new Map<string, WaitingGroup>();
  readonly #wait: (first: NostrEvent) => Promise<void>;
  readonly #take: (wraps: readonly NostrEvent[]) => Promise<boolean>;

  /** `take`: resolves to whether all of them were stored. */
  constructor(wait: (first: NostrEvent) => Promise<void>, take: (wraps: readonly NostrEvent[]) => Promise<boolean>) {
    [this.#wait, this.#take] = [wait, take];
  }

  /** `name`: the same for all that wait for the same thing. Resolves to whether they were stored; never rejects. */
  add(name: string, wraps: readonly NostrEvent[]): Promise<boolean> {
    const known = this.#groups.get(name);
    if (known && known.wraps.length < MOST_TOGETHER) {
      known.wraps.push(...wraps);
      return known.taken;
    }
    const all = [...wraps];
    const group = { wraps: all, taken: this.#takeLater(name, all).catch(() => false) };
    this.#groups.set(name, group);
    return group.taken;
  }

  async #takeLater(name: string, wraps: readonly NostrEvent[]): Promise<boolean> {
    await this.#wait(wraps[0]!);
    if (this.#groups.get(name)?.wraps === wraps) this.#groups.delete(name);
    return this.#take(wraps);
  }
}
