import { useEffect, useMemo } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import type { VoiceVerb } from './directives.ts';
import { giveVoiceOrder, keepSilenced, mayOrder } from './voice-orders.ts';

export interface VoiceModeration {
  readonly may: (target: Pubkey, verb: VoiceVerb) => boolean;
  /** Resolves to whether the order was sent. */
  readonly send: (target: Pubkey, verb: VoiceVerb, to?: ChannelId) => Promise<boolean>;
}

const NOTHING: VoiceModeration = { may: () => false, send: async () => false };

/** The orders that the user may give in the channel's call. */
export function useVoiceModeration(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
): VoiceModeration {
  const { nostr: pool } = useNostr();
  const { user } = useCurrentUser();
  const place = useMemo(
    () => (user && community && channel ? { pool, user, community, channel } : undefined),
    [pool, user, community, channel],
  );
  useEffect(() => (place ? keepSilenced(place) : undefined), [place]);
  if (!place) return NOTHING;
  return {
    may: (target, verb) => mayOrder(place.community, place.user.pubkey, target, verb),
    send: (target, verb, to) => giveVoiceOrder(place, target, verb, to),
  };
}
