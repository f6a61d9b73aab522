import { useState } from 'react';
import { nowMs } from '#src/core/clock.ts';

/** Much less than the hour by which messages may be dated ahead. */
const OUTDATED_MS = 600_000;

/**
 * The reference time for a screen's `data`, and a function to update it. A page that has been open for hours would
 * otherwise treat all new messages as dated in the future.
 */
export function useJudgedMs(data: unknown): readonly [judgedMs: number, judgeAnew: () => void] {
  'use no memo'; // The compiler would keep the result of the comparison.
  const [judged, setJudged] = useState(() => ({ data, ms: nowMs() }));
  // Not for each change of the data, because the screen would render twice.
  if (judged.data !== data && nowMs() - judged.ms > OUTDATED_MS) setJudged({ data, ms: nowMs() });
  return [judged.ms, () => setJudged({ data, ms: nowMs() })];
}
