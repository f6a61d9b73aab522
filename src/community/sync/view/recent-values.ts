type Inputs = Readonly<Record<string, unknown>>;

/** Computes a value for each key, and gives it again while all that went into it is still the same. */
export class RecentValues<Input extends Inputs, Value> {
  readonly #compute: (input: Input) => Value;
  readonly #max: number;
  /** The one asked for the longest time ago comes first. */
  readonly #known = new Map<string, { readonly input: Input; readonly value: Value }>();

  constructor(compute: (input: Input) => Value, max: number) {
    this.#compute = compute;
    this.#max = max;
  }

  get(key: string, input: Input): Value {
    const known = this.#known.get(key);
    const isSame = known && Object.keys(input).every((name) => Object.is(input[name], known.input[name]));
    const entry = isSame ? known : { input, value: this.#compute(input) };
    this.#known.delete(key);
    this.#known.set(key, entry);
    const [oldest = key] = this.#known.keys();
    if (this.#known.size > this.#max) this.#known.delete(oldest);
    return entry.value;
  }
}
