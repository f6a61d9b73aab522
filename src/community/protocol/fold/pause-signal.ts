// A paused community accepts no messages until the pause expires or is ended.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlState } from '../types.ts';

export const PAUSE_SIGNAL = 'pause';

export interface PauseSignal {
  readonly paused: boolean;
  /** Unix seconds. */
  readonly until?: number;
}

type SignalEntry = ControlState['signals'] extends ReadonlyMap<string, infer Entry> ? Entry : never;

export interface ActivePause {
  /** Unix seconds, like `until`. */
  readonly since: number;
  readonly until?: number;
  readonly by: Pubkey;
}

const pauseSignalOf = (state: ControlState): SignalEntry | undefined => state.signals.get(PAUSE_SIGNAL);

function activePause(entry: SignalEntry | undefined, nowSecs: number): ActivePause | undefined {
  if (!entry) return undefined;
  const { at, author, content } = entry;
  const { paused, until } = content as PauseSignal;
  if (!paused || (until !== undefined && until <= nowSecs)) return undefined;
  return { since: at, ...(until !== undefined && { until }), by: author };
}

export const currentPause = (state: ControlState, nowSecs: number): ActivePause | undefined =>
  activePause(pauseSignalOf(state), nowSecs);
