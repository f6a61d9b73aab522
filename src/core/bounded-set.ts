/** A set of at most `limit` values. The oldest one is evicted first. */
export class BoundedSet<Value> extends Set<Value> {
  readonly #limit: number;

  constructor(limit: number, values: Iterable<Value> = []) {
    super();
    this.#limit = limit;
    for (const value of values) this.add(value);
  }

  override add(value: Value): this {
    super.add(value);
    for (const oldest of this) {
      if (this.size <= this.#limit) break;
      this.delete(oldest);
    }
    return this;
  }

  /** Adds the value and returns whether it was new. */
  addNew(value: Value): boolean {
    return !this.has(value) && this.add(value).has(value);
  }
}
