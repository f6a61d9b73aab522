import { replaceEqualDeep } from '@tanstack/react-query';
import { BoundedMap } from './bounded-map.ts';

/**
 * Returns the previous list as long as its items stay the same, so that nothing is computed from it again. Faster than
 * `StableResults` for thousands of items.
 */
export class StableList<Item> {
  #last: readonly Item[] = [];

  get(items: readonly Item[]): readonly Item[] {
    const isSame = items.length === this.#last.length && items.every((item, at) => item === this.#last[at]);
    if (!isSame) this.#last = items;
    return this.#last;
  }
}

/**
 * Creates an object per message from plain data, and returns the same object until the data changes. So a row
 * re-renders only when its own message has changed.
 */
export class StableResults<Source, Result> {
  readonly #make: (id: string, source: Source, before: Result | undefined) => Result;
  /**
   * Far more than are rendered at a time. Without a limit, a room that stays open would collect one for each message.
   */
  readonly #known = new BoundedMap<string, { readonly source: Source; readonly result: Result }>(1_000);

  constructor(make: (id: string, source: Source, before: Result | undefined) => Result) {
    this.#make = make;
  }

  get(id: string, source: Source): Result {
    const known = this.#known.get(id);
    const shared = known ? replaceEqualDeep(known.source, source) : source;
    if (known && shared === known.source) return known.result;
    const result = this.#make(id, shared, known?.result);
    this.#known.renew(id, { source: shared, result });
    return result;
  }
}
