import { keepTypersIdentity, TYPING_WINDOW_MS, type TypingSignal } from '#src/chat/composer/typing/typing-rules.ts';

/** The signals that still count: of each person the latest, for a while after it was heard. */
export class TypingLog {
  readonly #heard = new Map<string, { readonly heardMs: number; readonly date: number }>();
  #last: readonly TypingSignal[] = [];

  /** False for what is no news. */
  add({ date, pubkey }: TypingSignal, nowMs: number): boolean {
    const known = this.#heard.get(pubkey);
    if (known && date <= known.date) return false;
    this.#heard.set(pubkey, { heardMs: nowMs, date });
    return true;
  }

  /** In the order of their keys; the same list while nothing in it changes. */
  read(nowMs: number): readonly TypingSignal[] {
    for (const [pubkey, { heardMs }] of this.#heard) {
      if (nowMs - heardMs > TYPING_WINDOW_MS) this.#heard.delete(pubkey);
    }
    const signals = Array.from(this.#heard, ([pubkey, { date }]) => ({ pubkey, date }));
    signals.sort((a, b) => (a.pubkey < b.pubkey ? -1 : 1));
    this.#last = keepTypersIdentity(this.#last, signals);
    return this.#last;
  }

  /** When the first of them lapses. */
  get lapsesMs(): number | undefined {
    const heard = Array.from(this.#heard.values(), ({ heardMs }) => heardMs);
    return heard.length > 0 ? Math.min(...heard) + TYPING_WINDOW_MS + 1 : undefined;
  }
}
