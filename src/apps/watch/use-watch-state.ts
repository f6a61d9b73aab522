import { useRef, useState } from 'react';
import { deviceMs } from '#src/core/clock.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { MiniAppSync, WebxdcStateUpdate } from '../types.ts';
import type { WatchChange } from './change-queue.ts';
import { playbackAt } from './players/steer-player.ts';
import { hasRoom, newestWatchState, nextRevision, type WatchState } from './watch-state.ts';

const FULL = messageDescriptor({
  id: 'watchalong.full',
  defaultMessage: 'The queue is full. Remove a video to add another one.',
});

export interface WatchedTogether {
  readonly state: WatchState;
  /** Throws with a message for the user when the change can't be sent. */
  readonly change: (change: WatchChange) => void;
}

/** The shared state, including this device's latest change. */
export function useWatchState({ sendState, stateUpdates }: MiniAppSync): WatchedTogether {
  const [own, setOwn] = useState<readonly WebxdcStateUpdate[]>([]);
  // The next change may come before the page renders again.
  const newestOwn = useRef(own);
  return {
    // This device's change follows the same rules as all others. Once it is listed, the listed one precedes this one.
    state: newestWatchState([...stateUpdates, ...own]),
    change(change) {
      const before = newestWatchState([...stateUpdates, ...newestOwn.current]);
      const nowMs = deviceMs();
      const next = change({ ...before, time: playbackAt(before, nowMs).time });
      if (!next) return;
      if (!hasRoom(next)) throw new Error(translate(FULL));
      const payload = { ...next, rev: nextRevision(before.rev), at: nowMs };
      sendState(payload, {});
      newestOwn.current = [{ payload }];
      setOwn(newestOwn.current);
    },
  };
}
