import { BoundedMap } from '#src/core/bounded-map.ts';
import { steadyMs } from '#src/core/clock.ts';
import { keepTypersIdentity, TYPING_WINDOW_MS, type TypingSignal } from './typing-rules.ts';

/** Far more people than are shown. Anybody with a channel's key can invent others. */
const MAX_HEARD = 64;

/** Keeps each person's latest typing signal in a conversation, and reports changes of who is typing. */
export class TypingLog {
  readonly #onChange: (signals: readonly TypingSignal[]) => void;
  readonly #windowMs: number;
  /** Includes expired signals, because relays may send old ones again. */
  readonly #heard = new BoundedMap<string, { readonly heardMs: number; readonly date: number }>(MAX_HEARD);
  #last: readonly TypingSignal[] = [];
  #lapse: ReturnType<typeof setTimeout> | undefined;

  /** `windowMs` is how long a signal counts. */
  constructor(onChange: (signals: readonly TypingSignal[]) => void, windowMs = TYPING_WINDOW_MS) {
    this.#onChange = onChange;
    this.#windowMs = windowMs;
  }

  add({ date, pubkey }: TypingSignal): void {
    const known = this.#heard.get(pubkey);
    if (known && date <= known.date) return;
    this.#heard.renew(pubkey, { heardMs: steadyMs(), date });
    this.#report();
  }

  close(): void {
    clearTimeout(this.#lapse);
  }

  #report(): void {
    clearTimeout(this.#lapse);
    const nowMs = steadyMs();
    const current = [...this.#heard].filter(([, { heardMs }]) => nowMs - heardMs <= this.#windowMs);
    if (current.length > 0) {
      const firstMs = Math.min(...current.map(([, { heardMs }]) => heardMs));
      this.#lapse = setTimeout(() => this.#report(), firstMs + this.#windowMs + 1 - nowMs);
    }
    const signals = current.map(([pubkey, { date }]) => ({ pubkey, date }));
    signals.sort((a, b) => (a.pubkey < b.pubkey ? -1 : 1));
    this.#last = keepTypersIdentity(this.#last, signals);
    this.#onChange(this.#last);
  }
}
