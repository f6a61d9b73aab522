/** Silent relays are found out by questions: a socket can be dead for a long time without knowing it. */
const SILENT_MS = 30_000;
const QUIET_MS = 45_000;
/** A round this old is begun anew in its next quiet moment. */
const OLD_MS = 900_000;

export interface RoundSigns {
  readonly startMs: number;
  /** When the last message came; the start when there was none. */
  readonly heardMs: number;
  readonly isAnswered: boolean;
  readonly isProbing: boolean;
}

/** What to do about a round: ask again, ask whether the relay is there, begin anew, or nothing. */
export function wireLivenessVerdict(
  nowMs: number,
  { startMs, heardMs, isAnswered, isProbing }: RoundSigns,
): 'reissue' | 'probe' | 'rotate' | undefined {
  const quietMs = nowMs - heardMs;
  if (!isAnswered) return quietMs >= SILENT_MS ? 'reissue' : undefined;
  if (quietMs < QUIET_MS) return undefined;
  if (nowMs - startMs >= OLD_MS) return 'rotate';
  return isProbing ? undefined : 'probe';
}
