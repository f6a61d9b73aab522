/** What came last: at most `limit` values, and the oldest goes for the next. */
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

  /** Whether the value was not there. From now on it is. */
  addNew(value: Value): boolean {
    return !this.has(value) && this.add(value).has(value);
  }
}
