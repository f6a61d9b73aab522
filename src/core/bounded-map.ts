/** A cache of at most `limit` entries. The oldest one is evicted first. */
export class BoundedMap<Key, Value> extends Map<Key, Value> {
  readonly #limit: number;
  readonly #onDrop: ((key: Key, value: Value) => void) | undefined;

  /** `onDrop` is called for evicted entries, not for deleted ones. */
  constructor(limit: number, onDrop?: (key: Key, value: Value) => void) {
    super();
    this.#limit = limit;
    this.#onDrop = onDrop;
  }

  /** Updating an existing entry doesn't change its turn to be evicted. */
  override set(key: Key, value: Value): this {
    super.set(key, value);
    for (const [oldest, dropped] of this) {
      if (this.size <= this.#limit) break;
      this.delete(oldest);
      this.#onDrop?.(oldest, dropped);
    }
    return this;
  }

  /** Sets an entry and makes it the last one to be evicted. */
  renew(key: Key, value: Value): this {
    this.delete(key);
    return this.set(key, value);
  }

  /** Returns the stored value, or computes and stores it. */
  recall(key: Key, compute: () => Value): Value {
    const known = this.get(key);
    if (known !== undefined || this.has(key)) return known as Value;
    const value = compute();
    this.set(key, value);
    return value;
  }
}
