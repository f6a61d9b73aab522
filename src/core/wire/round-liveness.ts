/** A socket can be dead for a long time without noticing it, so silent relays are probed. */
const SILENT_MS = 30_000;
const QUIET_MS = 45_000;
/** A round this old is restarted when no events arrive for a moment. */
const OLD_MS = 900_000;

export interface RoundSigns {
  readonly startMs: number;
  /** When the last message arrived, or the start if there was none. */
  readonly heardMs: number;
  readonly isAnswered: boolean;
  readonly isProbing: boolean;
}

/**
 * What to do about a round: send its request again (`reissue`), test the connection (`probe`), start a new round
 * (`rotate`), or nothing.
 */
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
