// What the device could not store, most often because it is full. It stays in memory, where reads find it, and is tried
// again until there is room.
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';
import { nextTask } from './next-task.ts';

const RETRY_MS = 2_000;
/** Beyond this the eldest go. What came from relays comes again. */
const MAX_ITEMS = 10_000;

const fullListeners = new Listeners();

/** Calls back whenever something finds no room on the device. */
export const onDeviceFull = (listener: () => void): Release => fullListeners.subscribe(listener);

export class UnstoredItems<Item> {
  readonly #items = new Map<string, Item>();
  readonly #store: (key: string, item: Item) => Promise<void>;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isTrying = false;
  #isOver = false;

  /** `store` fails while there is no room. */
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

  /** Keeps what has just failed. */
  hold(items: Iterable<readonly [key: string, item: Item]>, error: unknown): void {
    if (this.#isOver) return;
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
    // One that is too large takes those of its transaction along, and they may find room by themselves.
    if (isFirst) nextTask(() => void this.#tryAgain());
  }

  /** It was stored, replaced or deleted. */
  drop(key: string): void {
    this.#items.delete(key);
  }

  end(): void {
    this.#isOver = true;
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
