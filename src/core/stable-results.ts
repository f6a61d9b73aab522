import { replaceEqualDeep } from '@tanstack/react-query';
import { BoundedMap } from './bounded-map.ts';

/**
 * Makes something for each message from plain data, and gives the same object again until the data is different. So a row
 * draws again only when something about its own message has changed.
 */
export class StableResults<Source, Result> {
  readonly #make: (id: string, source: Source, before: Result | undefined) => Result;
  /** Far more than are drawn at a time. A room that stays open would otherwise collect one for each message. */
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
