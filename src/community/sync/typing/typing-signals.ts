// Who is typing in a conversation, from signals that everybody sends about themselves.
import type { Pubkey } from '#src/core/contracts/ids.ts';

/** For how long a signal says that its sender types. Nobody sends a second one in that time. */
export const TYPING_WINDOW_MS = 30_000;

export interface TypingSignal {
  readonly pubkey: Pubkey;
  /** When it was sent, by its sender's account, in milliseconds. */
  readonly date: number;
}

interface Post {
  readonly pubkey: string;
  /** Unix seconds. */
  readonly created_at: number;
}

/** Those who haven't sent meanwhile what they were typing. */
export function activeTypers(signals: readonly TypingSignal[], messages: readonly Post[]): Pubkey[] {
  const hasSent = ({ date, pubkey }: TypingSignal) =>
    messages.some((message) => message.pubkey === pubkey && message.created_at >= Math.floor(date / 1000));
  return signals.filter((signal) => !hasSent(signal)).map(({ pubkey }) => pubkey);
}

/** Whether the last signal has led to a message, so that the next keystroke may signal at once. */
export const hasSentSince = (signalMs: number, messages: readonly Post[], self: string | undefined): boolean =>
  messages.some(({ created_at, pubkey }) => pubkey === self && created_at * 1000 >= signalMs - 1000);

/** The signals that still count, of each person the latest. */
export class TypingLog {
  readonly #heard = new Map<Pubkey, { readonly heardMs: number; readonly date: number }>();

  /** False for what is no news. */
  add({ date, pubkey }: TypingSignal, nowMs: number): boolean {
    const known = this.#heard.get(pubkey);
    if (known && date <= known.date) return false;
    this.#heard.set(pubkey, { heardMs: nowMs, date });
    return true;
  }

  /** In the order of their keys, with the time at which the first of them lapses. */
  read(nowMs: number): { readonly signals: readonly TypingSignal[]; readonly lapsesMs?: number } {
    for (const [pubkey, { heardMs }] of this.#heard) {
      if (nowMs - heardMs > TYPING_WINDOW_MS) this.#heard.delete(pubkey);
    }
    if (this.#heard.size === 0) return { signals: [] };
    const signals = Array.from(this.#heard, ([pubkey, { date }]) => ({ pubkey, date }));
    signals.sort((a, b) => (a.pubkey < b.pubkey ? -1 : 1));
    const firstHeardMs = Math.min(...Array.from(this.#heard.values(), ({ heardMs }) => heardMs));
    return { signals, lapsesMs: firstHeardMs + TYPING_WINDOW_MS + 1 };
  }
}
