/** Holds keys back for a moment, so that many changes cost one refetch. Times are milliseconds of one clock. */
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

  /** How long until a key is due; nothing when none waits. */
  nextDelay(nowMs: number): number | undefined {
    const delays = Array.from(this.#pending.keys(), (id) => Math.max(this.#debounceMs, this.#gapLeft(id, nowMs)));
    return delays.length > 0 ? Math.min(...delays) : undefined;
  }

  /** In the order in which they came. Also one that has only just come, unless it fired a short while ago. */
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
