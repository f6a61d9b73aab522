// Rules for typing signals.

/** How long a signal counts, and the interval at which signals are sent. */
export const TYPING_WINDOW_MS = 30_000;
export const TYPING_AVATARS_MAX = 3;

export interface TypingSignal {
  readonly pubkey: string;
  /** When it was sent, in milliseconds, by the sender's clock. */
  readonly date: number;
}

/**
 * Whether a signal that a relay has stored is recent enough. Only applies to stored signals, because device clocks
 * differ too much.
 */
export const isFreshSignal = (sentMs: number, nowMs: number): boolean => nowMs - sentMs <= TYPING_WINDOW_MS;

export interface SentMessage {
  readonly pubkey: string;
  readonly created_at: number;
}

/** Deleting text and typing commands aren't signalled. */
export const shouldSignalTyping = (text: string, inputType: string): boolean =>
  text !== '' && !text.startsWith('/') && !inputType.startsWith('delete');

/** People who have sent a message after their signal no longer count as typing. */
export const activeTypers = (typers: readonly TypingSignal[], messages: readonly SentMessage[] = []): string[] =>
  typers
    .filter(
      ({ date, pubkey }) =>
        !messages.some((message) => message.pubkey === pubkey && message.created_at >= Math.floor(date / 1000)),
    )
    .map(({ pubkey }) => pubkey);

/** Returns the previous array if nothing has changed, which avoids rendering. */
export const keepTypersIdentity = (
  previous: readonly TypingSignal[],
  next: readonly TypingSignal[],
): readonly TypingSignal[] =>
  previous.length === next.length &&
  previous.every(({ date, pubkey }, index) => next[index]?.pubkey === pubkey && next[index].date === date)
    ? previous
    : next;

/** Whether the user has sent a message since their last signal. */
export function hasSentSince(lastSignalMs: number, messages: readonly SentMessage[], me: string): boolean {
  const newestSecs = messages.reduce(
    (newest, { created_at, pubkey }) => (pubkey === me ? Math.max(newest, created_at) : newest),
    0,
  );
  return newestSecs > 0 && newestSecs * 1000 >= lastSignalMs - 1000;
}
