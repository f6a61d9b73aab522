import { useState } from 'react';
import { nowMs } from '#src/core/clock.ts';

/** Much less than the hour by which messages may be dated ahead. */
const OUTDATED_MS = 600_000;

/**
 * The reference time for a screen's `data`, and a function to update it. A page that has been open for hours would
 * otherwise treat all new messages as dated in the future.
 */
export function useJudgedMs(data: unknown): readonly [judgedMs: number, judgeAnew: () => void] {
  const [judged, setJudged] = useState(() => ({ data, ms: nowMs() }));
  if (judged.data !== data) setJudged(({ ms }) => ({ data, ms: nowMs() - ms > OUTDATED_MS ? nowMs() : ms }));
  return [judged.ms, () => setJudged({ data, ms: nowMs() })];
}
