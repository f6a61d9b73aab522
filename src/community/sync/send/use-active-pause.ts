import { useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import { type ActivePause, currentPause } from '#src/community/protocol/fold/pause-signal.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useControlState } from '../control/use-control-state.ts';
import { useWakeAt } from '#src/core/use-wake-at.ts';

/** Until it is certainly over. */
const MARGIN_MS = 1_000;

/** The pause in force. While there is one, other members see new messages only after it. */
export function useActivePause(community: Community | undefined): ActivePause | undefined {
  const { data: state } = useControlState(community, false);
  const [nowSecs, setNowSecs] = useState(nowSeconds);
  const pause = state && currentPause(state, nowSecs);
  useWakeAt(pause?.until && pause.until * 1_000 + MARGIN_MS, () => setNowSecs(nowSeconds()));
  return pause;
}
