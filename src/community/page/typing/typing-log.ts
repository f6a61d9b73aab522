import { keepTypersIdentity, TYPING_WINDOW_MS, type TypingSignal } from '#src/chat/composer/typing/typing-rules.ts';

/** The latest signal of each person in a conversation. */
export class TypingLog {
  /** Also those that no longer count: a relay may send an old signal once more. */
  readonly #heard = new Map<string, { readonly heardMs: number; readonly date: number }>();
  #last: readonly TypingSignal[] = [];

  /** False for what is no news. */
  add({ date, pubkey }: TypingSignal, nowMs: number): boolean {
    const known = this.#heard.get(pubkey);
    if (known && date <= known.date) return false;
    this.#heard.set(pubkey, { heardMs: nowMs, date });
    return true;
  }

  /** Who types now, with the time at which the first of them lapses. The same list while nothing in it changes. */
  read(nowMs: number): { readonly signals: readonly TypingSignal[]; readonly lapsesMs: number | undefined } {
    const current = [...this.#heard].filter(([, { heardMs }]) => nowMs - heardMs <= TYPING_WINDOW_MS);
    const signals = current.map(([pubkey, { date }]) => ({ pubkey, date }));
    signals.sort((a, b) => (a.pubkey < b.pubkey ? -1 : 1));
    this.#last = keepTypersIdentity(this.#last, signals);
    const firstMs = Math.min(...current.map(([, { heardMs }]) => heardMs));
    return { signals: this.#last, lapsesMs: current.length > 0 ? firstMs + TYPING_WINDOW_MS + 1 : undefined };
  }
}
