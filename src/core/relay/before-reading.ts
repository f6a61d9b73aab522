import { registerExitReset } from '../exit-resets.ts';
import { onAnswersRefuted } from './relay-logins.ts';

/**
 * What the device knew about relays before this page read them. If a relay turns out to have hidden events, that is
 * restored, and the relay is read again from there.
 */
export class BeforeReading<Value> {
  readonly #what: string;
  readonly #restore: (name: string, value: Value, relay: string) => unknown;
  readonly #byRelay = new Map<string, Map<string, Value>>();

  constructor(what: string, restore: (name: string, value: Value, relay: string) => unknown) {
    this.#what = what;
    this.#restore = restore;
  }

  /** Call it before each change. Only the first one counts. */
  note(relay: string, name: string, value: Value): void {
    if (this.#byRelay.size === 0) this.#watch();
    const known = this.#byRelay.get(relay) ?? new Map<string, Value>();
    this.#byRelay.set(relay, known);
    if (!known.has(name)) known.set(name, value);
  }

  #watch(): void {
    const stop = onAnswersRefuted((relay) => {
      for (const [name, value] of this.#byRelay.get(relay) ?? []) this.#restore(name, value, relay);
    });
    registerExitReset(`before reading ${this.#what}`, () => {
      stop();
      this.#byRelay.clear();
    });
  }
}
