import { useSyncExternalStore } from 'react';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useHeldCallStore } from '../provider/held-call.ts';
import { isInCallOf } from './join-voice.ts';

/** Whether this device is in the channel's call. Doesn't render again for other channels. */
export function useIsInCallOf(channel: CommunityChannel | undefined): boolean {
  const { held, subscribe } = useHeldCallStore();
  return useSyncExternalStore(subscribe, () => channel !== undefined && isInCallOf(held().activeCall, channel));
}
