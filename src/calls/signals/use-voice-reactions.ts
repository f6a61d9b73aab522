import { useEffect, useState } from 'react';
import { deviceMs, every } from '#src/core/clock.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import type { VoiceReaction } from '../types.ts';
import { watchVoiceRoster } from './roster-watch.ts';
import { onVoiceReaction } from './voice-events.ts';

const SHOWN_MS = 4_000;
const CHECK_MS = 2_000;
const MAX_NONCES = 512;
const NONE: readonly VoiceReaction[] = [];

/** The reactions of the last few seconds, oldest first, each with the time at which it arrived. */
export function useVoiceReactions(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
): readonly VoiceReaction[] {
  const { nostr } = useNostr();
  const [reactions, setReactions] = useState(NONE);
  useEffect(() => {
    if (!community || !channel) return undefined;
    let shown = new Set<string>();
    const releases = [
      watchVoiceRoster(nostr, community, channel, () => {}),
      onVoiceReaction(channel.current.group.pk, (reaction) => {
        if (shown.has(reaction.nonce)) return;
        shown.add(reaction.nonce);
        if (shown.size > MAX_NONCES) shown = new Set([...shown].slice(-MAX_NONCES / 2));
        setReactions((former) => [...former, { ...reaction, ms: deviceMs() }]);
      }),
      every(CHECK_MS, () => {
        const isFresh = ({ ms }: VoiceReaction) => ms >= deviceMs() - SHOWN_MS;
        setReactions((former) => (former.every(isFresh) ? former : former.filter(isFresh)));
      }),
    ];
    return () => {
      for (const release of releases) release();
      setReactions(NONE);
    };
  }, [nostr, community, channel]);
  return reactions;
}
