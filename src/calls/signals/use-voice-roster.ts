import { useCallback, useSyncExternalStore } from 'react';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { EMPTY_VOICE_ROSTER, type VoiceRoster } from './presence.ts';
import { voiceRosterOf, watchVoiceRoster } from './roster-watch.ts';

/**
 * Who is in the channel's call, according to its members' signals. A component that uses this also keeps the
 * community's state up to date.
 */
export function useVoiceRoster(community: Community | undefined, channel: CommunityChannel | undefined): VoiceRoster {
  const { nostr } = useNostr();
  const watch = useCallback(
    (onChange: () => void) => (community && channel ? watchVoiceRoster(nostr, community, channel, onChange) : () => {}),
    [nostr, community, channel],
  );
  return useSyncExternalStore(watch, () => (channel ? voiceRosterOf(channel) : EMPTY_VOICE_ROSTER));
}
