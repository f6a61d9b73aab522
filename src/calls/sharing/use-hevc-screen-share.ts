import { useEffect, useState, useSyncExternalStore } from 'react';
import { type HevcScreenShareRoom, HevcShare } from './hevc-share.ts';
import type { HevcScreenShareControl } from './hevc-types.ts';

/** The share ends when the component unmounts. */
export function useHevcScreenShare(room: HevcScreenShareRoom): HevcScreenShareControl {
  const [share] = useState(() => new HevcShare(room));
  const state = useSyncExternalStore(share.subscribe, share.state);
  useEffect(() => share.follow(room), [share, room]);
  useEffect(() => share.watch(), [share]);
  return { ...state, active: state.status.active, start: share.start, stop: share.stop };
}
