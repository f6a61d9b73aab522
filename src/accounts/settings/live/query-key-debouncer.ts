/**
 * Delays query keys for a moment, so that many changes cause only one refetch. All times are in milliseconds of the
 * same clock.
 */
export class QueryKeyDebouncer<Key extends readonly unknown[]> {
  readonly #debounceMs: number;
  readonly #minGapMs: number;
  readonly #pending = new Map<string, Key>();
  readonly #firedMs = new Map<string, number>();

  constructor(debounceMs: number, minGapMs: number) {
    this.#debounceMs = debounceMs;
    this.#minGapMs = minGapMs;
  }

  add(key: Key): void {
    this.#pending.set(key.join('\0'), key);
  }

  /** How long until a key is due; undefined when none is waiting. */
  nextDelay(nowMs: number): number | undefined {
    const delays = Array.from(this.#pending.keys(), (id) => Math.max(this.#debounceMs, this.#gapLeft(id, nowMs)));
    return delays.length > 0 ? Math.min(...delays) : undefined;
  }

  /**
   * In the order of their arrival. Includes keys that have just been added, unless they were returned a short while
   * ago.
   */
  takeDue(nowMs: number): Key[] {
    const due = [...this.#pending].filter(([id]) => this.#gapLeft(id, nowMs) === 0);
    for (const [id] of due) {
      this.#pending.delete(id);
      this.#firedMs.set(id, nowMs);
    }
    return due.map(([, key]) => key);
  }

  #gapLeft(id: string, nowMs: number): number {
    return Math.max(0, (this.#firedMs.get(id) ?? -Infinity) + this.#minGapMs - nowMs);
  }
}
