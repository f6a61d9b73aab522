import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { useHeldCallStore } from '../provider/held-call.ts';
import type { BrokerOrigin } from '../types.ts';
import { joinVoice } from './join-voice.ts';

/** Joins a channel's call. Failures are shown to the user. */
export function useJoinVoice(): (community: Community, channel: CommunityChannel, broker?: BrokerOrigin) => void {
  const store = useHeldCallStore();
  return (...place) => void joinVoice(store, ...place);
}
