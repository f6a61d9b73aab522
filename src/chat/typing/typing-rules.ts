// When a person counts as typing.

/** For how long one signal lasts, and how often one is sent. */
export const TYPING_WINDOW_MS = 30_000;
export const TYPING_AVATARS_MAX = 3;

export interface TypingSignal {
  readonly pubkey: string;
  /** When it was sent, in milliseconds, by its sender's account. */
  readonly date: number;
}

/** Whether somebody can still be typing whose signal a relay had stored. Clocks of devices differ too much to ask it of all. */
export const isFreshSignal = (sentMs: number, nowMs: number): boolean => nowMs - sentMs <= TYPING_WINDOW_MS;

export interface SentMessage {
  readonly pubkey: string;
  readonly created_at: number;
}

/** Deleting and commands tell nobody. */
export const shouldSignalTyping = (text: string, inputType: string): boolean =>
  text !== '' && !text.startsWith('/') && !inputType.startsWith('delete');

/** Whoever has sent a message since their signal has stopped typing. */
export const activeTypers = (typers: readonly TypingSignal[], messages: readonly SentMessage[] = []): string[] =>
  typers
    .filter(
      ({ date, pubkey }) =>
        !messages.some((message) => message.pubkey === pubkey && message.created_at >= Math.floor(date / 1000)),
    )
    .map(({ pubkey }) => pubkey);

/** The previous list when nothing has changed, so that nothing is drawn again. */
export const keepTypersIdentity = (
  previous: readonly TypingSignal[],
  next: readonly TypingSignal[],
): readonly TypingSignal[] =>
  previous.length === next.length &&
  previous.every(({ date, pubkey }, index) => next[index]?.pubkey === pubkey && next[index].date === date)
    ? previous
    : next;

/** Whether one has written a message since one's last signal. */
export function hasSentSince(lastSignalMs: number, messages: readonly SentMessage[], me: string): boolean {
  const newestSecs = messages.reduce(
    (newest, { created_at, pubkey }) => (pubkey === me ? Math.max(newest, created_at) : newest),
    0,
  );
  return newestSecs > 0 && newestSecs * 1000 >= lastSignalMs - 1000;
}
