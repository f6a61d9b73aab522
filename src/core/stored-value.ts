import type { Release } from './contracts/release.ts';
import { Listeners } from './listeners.ts';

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
    const changed = next instanceof Function ? next(this.#value) : next;
    if (Object.is(changed, this.#value)) return;
    try {
      localStorage.setItem(this.key, this.#serialize(changed, localStorage.getItem(this.key)));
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
    if (key !== this.key || newValue === null) return;
    try {
      this.#show(this.#deserialize(newValue));
    } catch (error) {
      console.warn(`Failed to sync ${this.key} from localStorage:`, error);
    }
  };

  #load(): Value {
    try {
      const text = localStorage.getItem(this.key);
      return text ? this.#deserialize(text) : this.#initialValue;
    } catch (error) {
      console.warn(`Failed to load ${this.key} from localStorage:`, error);
      return this.#initialValue;
    }
  }
}
