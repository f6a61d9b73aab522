// Items that the device couldn't store, usually because it is full. They stay readable in memory, and storing them is
// retried until it succeeds.
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';
import { nextTask } from './next-task.ts';

const RETRY_MS = 2_000;
/** Beyond this number the oldest are dropped. Relays can send their events again. */
const MAX_ITEMS = 10_000;

const fullListeners = new Listeners();

/** Notifies whenever something can't be stored because the device is full. */
export const onDeviceFull = (listener: () => void): Release => fullListeners.subscribe(listener);

export class UnstoredItems<Item> {
  readonly #items = new Map<string, Item>();
  readonly #store: (key: string, item: Item) => Promise<void>;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isTrying = false;
  #isEnded = false;

  /** `store` rejects while there is no space. */
  constructor(store: (key: string, item: Item) => Promise<void>) {
    this.#store = store;
  }

  get size(): number {
    return this.#items.size;
  }

  get(key: string): Item | undefined {
    return this.#items.get(key);
  }

  entries(): [string, Item][] {
    return [...this.#items];
  }

  /** Keeps items whose write has just failed. */
  hold(items: Iterable<readonly [key: string, item: Item]>, error: unknown): void {
    if (this.#isEnded) return;
    const isFirst = this.#items.size === 0;
    for (const [key, item] of items) {
      this.#items.delete(key);
      this.#items.set(key, item);
    }
    for (const key of this.#items.keys()) {
      if (this.#items.size <= MAX_ITEMS) break;
      this.#items.delete(key);
    }
    if (this.#items.size === 0) return;
    if (error instanceof DOMException && error.name === 'QuotaExceededError') fullListeners.notify();
    // An item that is too large makes its whole transaction fail, and the others may fit by themselves.
    if (isFirst) nextTask(() => void this.#tryAgain());
  }

  /** Call it when the item was stored, replaced or deleted. */
  drop(key: string): void {
    this.#items.delete(key);
  }

  end(): void {
    this.#isEnded = true;
    this.#items.clear();
    clearTimeout(this.#timer);
  }

  async #tryAgain(): Promise<void> {
    if (this.#isTrying) return;
    this.#isTrying = true;
    for (const [key, item] of this.entries()) {
      if (this.#items.get(key) !== item) continue;
      try {
        await this.#store(key, item);
        if (this.#items.get(key) === item) this.#items.delete(key);
      } catch {
        // The others may be smaller.
      }
    }
    this.#isTrying = false;
    clearTimeout(this.#timer);
    if (this.#items.size > 0) this.#timer = setTimeout(() => void this.#tryAgain(), RETRY_MS);
  }
}
