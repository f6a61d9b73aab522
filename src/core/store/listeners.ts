import type { Release } from '../contracts/release.ts';

/** Who wants to hear of a change. One that fails keeps none of the others from hearing. */
export class Listeners<Args extends unknown[] = []> {
  // A key for each subscription, so that a function can subscribe twice and each release ends its own.
  readonly #listeners = new Map<symbol, (...args: Args) => void>();

  subscribe(listener: (...args: Args) => void): Release {
    const key = Symbol('subscription');
    this.#listeners.set(key, listener);
    return () => void this.#listeners.delete(key);
  }

  notify(...args: Args): void {
    for (const listener of Array.from(this.#listeners.values())) {
      try {
        listener(...args);
      } catch (error) {
        console.error(error);
      }
    }
  }
}
