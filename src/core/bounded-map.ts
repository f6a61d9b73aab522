/** What may be forgotten: at most `limit` entries, and the first one goes for the next. */
export class BoundedMap<Key, Value> extends Map<Key, Value> {
  readonly #limit: number;
  readonly #onDrop: ((key: Key, value: Value) => void) | undefined;

  /** `onDrop` hears of entries that had to go, not of those that somebody removed. */
  constructor(limit: number, onDrop?: (key: Key, value: Value) => void) {
    super();
    this.#limit = limit;
    this.#onDrop = onDrop;
  }

  /** An entry that is there already keeps its place. */
  override set(key: Key, value: Value): this {
    super.set(key, value);
    for (const [oldest, dropped] of this) {
      if (this.size <= this.#limit) break;
      this.delete(oldest);
      this.#onDrop?.(oldest, dropped);
    }
    return this;
  }

  /** Sets an entry as the last one to go. */
  renew(key: Key, value: Value): this {
    this.delete(key);
    return this.set(key, value);
  }

  /** Computes what isn't there. */
  recall(key: Key, compute: () => Value): Value {
    const known = this.get(key);
    if (known !== undefined || this.has(key)) return known as Value;
    const value = compute();
    this.set(key, value);
    return value;
  }
}
