import { useEffect, useEffectEvent, useState } from 'react';
import { deviceMs, every } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import type { VoiceReaction } from '../types.ts';
import { watchVoiceRoster } from './roster-watch.ts';
import { onVoiceReaction } from './voice-events.ts';

const SHOWN_MS = 4_000;
const CHECK_MS = 2_000;
const MAX_NONCES = 512;
const MAX_SHOWN = 24;
const MAX_OF_PERSON = 4;
const NONE: readonly VoiceReaction[] = [];

/**
 * The reactions of the last few seconds, oldest first, each with the time at which it arrived. Those of people who
 * aren't `known` are only shown while there is room for them.
 */
export function useVoiceReactions(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
  isKnown: (author: Pubkey) => boolean,
): readonly VoiceReaction[] {
  const { nostr } = useNostr();
  const [reactions, setReactions] = useState(NONE);
  const isKnownNow = useEffectEvent(isKnown);
  useEffect(() => {
    if (!community || !channel) return undefined;
    let nonces = new Set<string>();
    let shown = NONE;
    const show = (next: readonly VoiceReaction[]) => setReactions((shown = next));
    const releases = [
      watchVoiceRoster(nostr, community, channel, () => {}),
      onVoiceReaction(channel.current.group.pk, (reaction) => {
        if (nonces.has(reaction.nonce)) return;
        nonces.add(reaction.nonce);
        if (nonces.size > MAX_NONCES) nonces = new Set([...nonces].slice(-MAX_NONCES / 2));
        show(withReaction(shown, { ...reaction, ms: deviceMs() }, (author) => isKnownNow(author)));
      }),
      every(CHECK_MS, () => {
        const isFresh = ({ ms }: VoiceReaction) => ms >= deviceMs() - SHOWN_MS;
        if (!shown.every(isFresh)) show(shown.filter(isFresh));
      }),
    ];
    return () => {
      for (const release of releases) release();
      setReactions(NONE);
    };
  }, [nostr, community, channel]);
  return reactions;
}

/** Returns the same array if there is no room for the new reaction. */
export function withReaction(
  shown: readonly VoiceReaction[],
  reaction: VoiceReaction,
  isKnown: (author: Pubkey) => boolean,
): readonly VoiceReaction[] {
  if (shown.filter(({ author }) => author === reaction.author).length >= MAX_OF_PERSON) return shown;
  if (shown.length < MAX_SHOWN) return [...shown, reaction];
  if (!isKnown(reaction.author)) return shown;
  const stranger = shown.findIndex(({ author }) => !isKnown(author));
  return [...shown.toSpliced(Math.max(stranger, 0), 1), reaction];
}
