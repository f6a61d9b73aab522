// Determines when a missing event is restored. The delay increases each time, because someone may keep deleting it.

/** All times are device time, in milliseconds. */
export interface RestoreNote {
  /** How often it has recently gone missing. */
  readonly losses: number;
  /** When to restore it; `undefined` while it is present. */
  readonly dueMs?: number;
  /** When it was last restored. */
  readonly backMs?: number;
}

const FIRST_WAIT_MS = 60_000;
const LONGEST_WAIT_MS = 86_400_000;
/** After being present for this long, the count starts over. */
const FORGOTTEN_MS = 7 * 86_400_000;

/** `luck`: random number between 0 and 1, so that devices that notice the same loss don't act at the same time. */
export function noteLoss(note: RestoreNote | undefined, nowMs: number, luck: number): RestoreNote {
  const known = note && !isForgotten(note, nowMs) ? note : undefined;
  if (known?.dueMs !== undefined && known.dueMs <= nowMs + LONGEST_WAIT_MS) return known;
  const losses = (known?.losses ?? 0) + 1;
  const waitMs = Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** (losses - 1));
  return { losses, dueMs: nowMs + Math.round((waitMs * (1 + luck)) / 2) };
}

/** Call this when the event is present again, no matter who restored it. */
export const noteReturn = ({ losses }: RestoreNote, nowMs: number): RestoreNote => ({ losses, backMs: nowMs });

export const isForgotten = ({ backMs, dueMs = 0 }: RestoreNote, nowMs: number): boolean =>
  nowMs - (backMs ?? dueMs) > FORGOTTEN_MS;
