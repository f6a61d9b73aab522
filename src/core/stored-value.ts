import type { Release } from './contracts/release.ts';
import { Listeners } from './listeners.ts';
import { readLocal } from './local-storage.ts';

export interface StoredFormat<Value> {
  /** `before` is the stored text that will be replaced. */
  readonly serialize?: (value: Value, before: string | null) => string;
  readonly deserialize?: (text: string) => Value;
}

/**
 * A small setting of this device. It follows other tabs while it has listeners. If storage fails, it lasts only as long
 * as the page.
 */
export class StoredValue<Value> {
  readonly key: string;
  readonly #initialValue: Value;
  readonly #serialize: (value: Value, before: string | null) => string;
  readonly #deserialize: (text: string) => Value;
  readonly #listeners = new Listeners();
  #listening = 0;
  #value: Value;
  /** The last text that was read from storage or written to it. */
  #text: string | null = null;

  constructor(
    key: string,
    initialValue: Value,
    { serialize = (value) => JSON.stringify(value), deserialize = JSON.parse }: StoredFormat<Value> = {},
  ) {
    this.key = key;
    this.#initialValue = initialValue;
    this.#serialize = serialize;
    this.#deserialize = deserialize;
    this.#value = this.#load();
  }

  read = (): Value => this.#value;

  change = (next: Value | ((current: Value) => Value)): void => {
    // This tab may not have been notified yet of another tab's change.
    this.#follow();
    const changed = next instanceof Function ? next(this.#value) : next;
    if (Object.is(changed, this.#value)) return;
    try {
      const text = this.#serialize(changed, localStorage.getItem(this.key));
      localStorage.setItem(this.key, text);
      this.#text = text;
    } catch (error) {
      console.warn(`Failed to save ${this.key} to localStorage:`, error);
    }
    this.#show(changed);
  };

  subscribe = (listener: () => void): Release => {
    const stopListening = this.#listeners.subscribe(listener);
    if (this.#listening++ === 0) {
      window.addEventListener('storage', this.#onStorage);
      // Without listeners there were no notifications of other tabs' changes.
      const stored = this.#load();
      if (this.#serialize(stored, null) !== this.#serialize(this.#value, null)) this.#show(stored);
    }
    return () => {
      stopListening();
      if (--this.#listening === 0) window.removeEventListener('storage', this.#onStorage);
    };
  };

  #show(value: Value): void {
    this.#value = value;
    this.#listeners.notify();
  }

  #onStorage = ({ key, newValue }: StorageEvent): void => {
    if (key === this.key && newValue !== null) this.#follow();
  };

  #follow(): void {
    const text = readLocal(this.key);
    if (!text || text === this.#text) return;
    this.#text = text;
    try {
      this.#show(this.#deserialize(text));
    } catch (error) {
      console.warn(`Failed to sync ${this.key} from localStorage:`, error);
    }
  }

  #load(): Value {
    try {
      const text = localStorage.getItem(this.key);
      this.#text = text;
      return text ? this.#deserialize(text) : this.#initialValue;
    } catch (error) {
      console.warn(`Failed to load ${this.key} from localStorage:`, error);
      return this.#initialValue;
    }
  }
}
