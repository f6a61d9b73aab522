// When something that has disappeared is restored. Somebody may go on deleting it, so each time takes longer.

/** Times are the device's, in milliseconds. */
export interface RestoreNote {
  /** How often it has disappeared lately. */
  readonly losses: number;
  /** When it is to be restored; missing while it stands. */
  readonly dueMs?: number;
  /** When it came back last. */
  readonly backMs?: number;
}

const FIRST_WAIT_MS = 60_000;
const LONGEST_WAIT_MS = 86_400_000;
/** What has stood for so long begins anew. */
const FORGOTTEN_MS = 7 * 86_400_000;

/** `luck` is between 0 and 1: devices that notice the same loss don't all act at once. */
export function noteLoss(note: RestoreNote | undefined, nowMs: number, luck: number): RestoreNote {
  const known = note && !isForgotten(note, nowMs) ? note : undefined;
  if (known?.dueMs !== undefined && known.dueMs <= nowMs + LONGEST_WAIT_MS) return known;
  const losses = (known?.losses ?? 0) + 1;
  const waitMs = Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** (losses - 1));
  return { losses, dueMs: nowMs + Math.round((waitMs * (1 + luck)) / 2) };
}

/** It stands again, whoever has seen to it. */
export const noteReturn = ({ losses }: RestoreNote, nowMs: number): RestoreNote => ({ losses, backMs: nowMs });

export const isForgotten = ({ backMs, dueMs = 0 }: RestoreNote, nowMs: number): boolean =>
  nowMs - (backMs ?? dueMs) > FORGOTTEN_MS;
