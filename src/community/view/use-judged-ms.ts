import { useState } from 'react';
import { nowMs } from '#src/core/clock.ts';

/** Far less than the hour by which something may be dated ahead. */
const OUTDATED_MS = 600_000;

/**
 * The time by which a screen judges `data`, and the way to judge anew. By the time at which a page was opened hours ago,
 * everything new would pass for dated ahead.
 */
export function useJudgedMs(data: unknown): readonly [judgedMs: number, judgeAnew: () => void] {
  const [judged, setJudged] = useState(() => ({ data, ms: nowMs() }));
  if (judged.data !== data) setJudged(({ ms }) => ({ data, ms: nowMs() - ms > OUTDATED_MS ? nowMs() : ms }));
  return [judged.ms, () => setJudged({ data, ms: nowMs() })];
}
