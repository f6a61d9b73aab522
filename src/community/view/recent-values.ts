import { BoundedMap } from '#src/core/bounded-map.ts';

type Inputs = Readonly<Record<string, unknown>>;

/**
 * Computes a value per key and caches it while all its inputs are identical. `compute` also receives the previous
 * value.
 */
export class RecentValues<Input extends Inputs, Value> {
  readonly #compute: (input: Input, last: Value | undefined) => Value;
  /** The least recently used entry comes first. */
  readonly #known: BoundedMap<string, { readonly input: Input; readonly value: Value }>;

  constructor(compute: (input: Input, last: Value | undefined) => Value, max: number) {
    this.#compute = compute;
    this.#known = new BoundedMap(max);
  }

  get(key: string, input: Input): Value {
    const known = this.#known.get(key);
    const isSame = known && Object.keys(input).every((name) => Object.is(input[name], known.input[name]));
    const entry = isSame ? known : { input, value: this.#compute(input, known?.value) };
    this.#known.renew(key, entry);
    return entry.value;
  }
}
