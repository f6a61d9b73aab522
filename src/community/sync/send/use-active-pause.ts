import { useEffect, useState } from 'react';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { type ActivePause, currentPause } from '#src/community/protocol/fold/pause-signal.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useControlState } from '../control/use-control-state.ts';

/** Until it is certainly over. */
const MARGIN_MS = 1_000;
/** Timers can't wait longer. */
const MAX_DELAY_MS = 2_147_483_647;

/** The pause in force. While there is one, other members see new messages only after it. */
export function useActivePause(community: Community | undefined): ActivePause | undefined {
  const { data: state } = useControlState(community, false);
  const [nowSecs, setNowSecs] = useState(nowSeconds);
  const pause = state && currentPause(state, nowSecs);
  const until = pause?.until;
  useEffect(() => {
    if (until === undefined) return undefined;
    const delayMs = Math.min(Math.max(0, until * 1000 - nowMs() + MARGIN_MS), MAX_DELAY_MS);
    const timer = setTimeout(() => setNowSecs(nowSeconds()), delayMs);
    return () => clearTimeout(timer);
  }, [until, nowSecs]);
  return pause;
}
