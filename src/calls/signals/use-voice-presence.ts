import { useEffect, useEffectEvent, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import type { BrokerOrigin, MediaIdentity } from '../types.ts';
import { VoiceAnnouncer } from './voice-announcer.ts';

export interface VoiceFlags {
  readonly muted: boolean;
  readonly screen: boolean;
  readonly camera: boolean;
}

const NO_IDENTITIES: readonly MediaIdentity[] = [];
const NO_FLAGS: VoiceFlags = { muted: false, screen: false, camera: false };

/** Announces the user in the channel's call as soon as the connection has an identity. */
export function useVoicePresence(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
  identity: MediaIdentity | undefined,
  broker: BrokerOrigin | undefined,
  hand = false,
  extraIdentities = NO_IDENTITIES,
  noRecord = false,
  { camera, muted, screen }: VoiceFlags = NO_FLAGS,
): Pick<VoiceAnnouncer, 'sendReaction' | 'announceAdditionalIdentities' | 'announceRecording' | 'whenAnnounced'> {
  const { nostr: pool } = useNostr();
  const { user } = useCurrentUser();
  const [announcer] = useState(() => new VoiceAnnouncer());
  const extra = extraIdentities.join('\n');
  useEffect(
    () => announcer.update({ hand, noRecord, muted, screen, camera }),
    [announcer, hand, noRecord, muted, screen, camera],
  );
  useEffect(() => announcer.update({ additionalIdentities: extra ? extra.split('\n') : [] }), [announcer, extra]);
  const start = useEffectEvent(() =>
    user && community && channel && identity && broker
      ? announcer.start({ place: { pool, user, community, channel }, identity, broker })
      : undefined,
  );
  // `community` and `channel` are new objects after each change of the community. That must not make the user leave the
  // call, so the effect depends on their contents.
  const relays = community?.relays.join();
  useEffect(() => start(), [identity, broker, user?.pubkey, relays, channel?.current.group.pk]);
  return announcer;
}
