import type { Release } from './contracts/release.ts';

/** Listeners of one event. If one throws, the others are still notified. */
export class Listeners<Args extends unknown[] = []> {
  // One key per subscription, so that a function can subscribe twice and each release ends only its own.
  readonly #listeners = new Map<symbol, (...args: Args) => void>();

  get size(): number {
    return this.#listeners.size;
  }

  subscribe(listener: (...args: Args) => void): Release {
    const key = Symbol('subscription');
    this.#listeners.set(key, listener);
    return () => void this.#listeners.delete(key);
  }

  notify(...args: Args): void {
    for (const key of Array.from(this.#listeners.keys())) {
      try {
        // An earlier listener may have unsubscribed this one.
        this.#listeners.get(key)?.(...args);
      } catch (error) {
        console.error(error);
      }
    }
  }
}

/** Like `Listeners`, but each subscription is for one key. */
export class ListenersByKey<Key, Args extends unknown[] = []> {
  readonly #byKey = new Map<Key, Listeners<Args>>();

  /** The keys that have listeners. */
  get keys(): readonly Key[] {
    return [...this.#byKey.keys()];
  }

  has(key: Key): boolean {
    return this.#byKey.has(key);
  }

  subscribe(key: Key, listener: (...args: Args) => void): Release {
    const ofKey = this.#byKey.get(key) ?? new Listeners<Args>();
    this.#byKey.set(key, ofKey);
    const stop = ofKey.subscribe(listener);
    return () => {
      stop();
      if (ofKey.size === 0 && this.#byKey.get(key) === ofKey) this.#byKey.delete(key);
    };
  }

  notify(key: Key, ...args: Args): void {
    this.#byKey.get(key)?.notify(...args);
  }
}
