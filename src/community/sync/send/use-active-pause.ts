import { useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import { type ActivePause, currentPause } from '#src/community/protocol/fold/pause-signal.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useControlState } from '../control/use-control-state.ts';
import { useWakeAt } from '#src/core/use-wake-at.ts';

/** Margin to make sure that the pause is over. */
const MARGIN_MS = 1_000;

/** The current pause. During a pause, members don't see new messages until it ends. */
export function useActivePause(community: Community | undefined): ActivePause | undefined {
  const { data: state } = useControlState(community, false);
  const [nowSecs, setNowSecs] = useState(nowSeconds);
  const pause = state && currentPause(state, nowSecs);
  useWakeAt(pause?.until && pause.until * 1_000 + MARGIN_MS, () => setNowSecs(nowSeconds()));
  return pause;
}
