import type { Room } from 'livekit-client';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useIsMember } from '#src/community/admin/presence/use-is-member.ts';
import { isEncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import { canJoinVoiceChannel } from '#src/community/protocol/rules/voice-access.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { useChannelNames } from '#src/community/view/channel/use-channel-names.ts';
import { CommunityMediaPolicyProvider } from '#src/community/view/state/community-media-policy.tsx';
import { useBlossomServers, useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { avBrokersOf } from '#src/core/voice/brokers.ts';
import { encryptedImageThumbnail } from '#src/media/encrypted/image-thumbnail.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { CallFeaturesContext, CallIdentityContext, useCall } from '../../context.ts';
import { useVoiceActions } from '../../people/use-voice-actions.ts';
import { VoiceMenuActionsContext } from '../../people/voice-user-menu.tsx';
import { readNoRecord, subscribeNoRecord } from '../../recorder/no-record.ts';
import { useHevcScreenShare } from '../../sharing/use-hevc-screen-share.ts';
import { claimedAuthor, isScreenShareIdentity } from '../../signals/presence.ts';
import { useVoicePresence, type VoiceFlags } from '../../signals/use-voice-presence.ts';
import { useVoiceReactions } from '../../signals/use-voice-reactions.ts';
import { useVoiceRoster } from '../../signals/use-voice-roster.ts';
import { withoutStrangers } from '../../signals/without-strangers.ts';
import type { CallIdentityResolver, MediaIdentity, TavrineCallTarget } from '../../types.ts';
import { logCallEnd } from '../connection/use-encrypted-room.ts';
import { CallErrorBar, ChannelCallLabel, type RoomProps } from '../host/call-bars.tsx';
import { CallRoomHost } from '../host/call-room-host.tsx';
import { RequestingAccess } from '../host/requesting-access.tsx';
import { useCallNotificationIcon } from '../host/use-call-notification-icon.ts';
import { roomState, watchRoom } from '../room-state.ts';
import { useCallPlace } from '../use-call-place.ts';
import { useFrameAccess } from './frame-access.ts';
import { useBarredListeners } from './use-barred-listeners.ts';
import { useCallRights } from './use-call-rights.ts';
import { useFollowedChannel } from './use-followed-channel.ts';
import { useGuardedScreen } from './use-guarded-screen.ts';
import { useMediaSession } from './use-media-session.ts';
import { useNewerDevice } from './use-newer-device.ts';
import { useOtherCallsNotice } from './use-other-calls-notice.tsx';
import { useRecordingSignals } from './use-recording-signals.ts';
import { useSentAlong } from './use-sent-along.ts';
import { useVoiceOrders } from './use-voice-orders.ts';

const NO_IDENTITIES: readonly MediaIdentity[] = [];

/** The call of a community's channel, which only its members can decrypt. It goes on when the channel gets new keys. */
export function TavrineCallRoom({ ctx, onLeave, placeBar, ...stage }: { readonly ctx: TavrineCallTarget } & RoomProps) {
  const self = useCurrentUser().user?.pubkey;
  const { joinTavrineCall, setRaisedHands } = useCall();
  const followed = useFollowedChannel(ctx, onLeave);
  const { community, control, timeouts } = followed;
  const communityBrokers = avBrokersOf(control?.metadata);
  const { error, renewToken, session } = useMediaSession(followed.channel, ctx.broker, communityBrokers);
  const channel = session?.channel ?? followed.channel;
  const { room, token } = session ?? {};
  const announced = useVoiceRoster(community, channel);
  const isMember = useIsMember(community, self);
  const connected = useConnected(room);
  const roster = withoutStrangers(announced, { isMember, isInRoom: (identity) => connected.has(identity) });

  const [hand, setHand] = useState(false);
  const [shellIdentities, setShellIdentities] = useState(NO_IDENTITIES);
  const noRecord = useSyncExternalStore(subscribeNoRecord, readNoRecord);
  const sending = useSending(room);
  const { announceAdditionalIdentities, announceRecording, sendReaction, whenAnnounced } = useVoicePresence(
    community,
    channel,
    token?.identity,
    token?.origin,
    hand,
    shellIdentities,
    noRecord,
    { ...sending, screen: sending.screen || shellIdentities.length > 0 },
  );
  const shellScreenShare = useHevcScreenShare({
    token,
    room,
    voice: channel.voice,
    onIdentities: setShellIdentities,
    announceIdentities: announceAdditionalIdentities,
  });
  const nameOf = useChannelNames();
  const names = { host: control?.metadata?.name ?? community.name, channel: nameOf(channel) };
  const recording = useRecordingSignals({ roster, self, names, announceRecording });
  const reactions = useVoiceReactions(community, channel, (author) =>
    roster.present.some((each) => each.author === author),
  );
  const actionsFor = useVoiceActions(community, channel, roster);
  const isGuarded = useBarredListeners(room, roster, (member) =>
    canJoinVoiceChannel(control, channel.idHex, channel.isPrivate, member),
  );
  const hevcScreenShare = useGuardedScreen(room, shellScreenShare, isGuarded);
  useSentAlong(room, hevcScreenShare);
  useFrameAccess(session, shellIdentities, roster);
  useCallRights(room, { control, channel, timeouts, present: roster.present, self });
  useNewerDevice(room, roster.present.find(({ author }) => author === self)?.identity, onLeave);
  useVoiceOrders({ community, channel, control, room, onLeave });
  useOtherCallsNotice({
    roster,
    broker: token?.origin,
    hasOwnBrokers: communityBrokers.length > 0,
    onJoin: (broker) => joinTavrineCall({ community, channel, broker }),
  });
  const raised = [
    ...roster.present.filter((member) => member.hand).map(({ author }) => author),
    ...(hand && self ? [self] : []),
  ];
  useEffect(() => setRaisedHands(new Set(raised)));
  useEffect(() => () => setRaisedHands(new Set()), [setRaisedHands]);

  const icon = useCommunityIcon(control);
  const path = buildRoutePath({ kind: 'tavrine', communityId: community.idHex, channelId: channel.idHex });
  const focus = useCallPlace(path, { title: `#${names.channel}`, subtitle: names.host, ...(icon && { icon }) });

  if (error) return <CallErrorBar placeBar={placeBar} error={error} onLeave={onLeave} />;
  if (!token) return <RequestingAccess placeBar={placeBar} />;
  const resolveIdentity: CallIdentityResolver = (identity) => {
    // A new token has a new identity, which only counts once the room has connected with it.
    const isOwn = identity === token.identity || identity === room?.localParticipant.identity;
    if (self && isOwn) return { pubkey: self, verified: true, role: 'member' };
    if (self && shellIdentities.includes(identity)) return { pubkey: self, verified: true, role: 'screen-share' };
    const owner = claimedAuthor(roster, identity);
    if (!owner) return { pubkey: identity, verified: false, claimants: roster.claims.get(identity), role: 'member' };
    return { pubkey: owner, verified: true, role: isScreenShareIdentity(roster, identity) ? 'screen-share' : 'member' };
  };
  const features = {
    enabled: true,
    myHandRaised: hand,
    toggleHand: () => setHand(!hand),
    sendReaction,
    reactions,
    hevcScreenShare,
    recording,
  };
  return (
    <CallIdentityContext value={resolveIdentity}>
      <CallFeaturesContext value={features}>
        <VoiceMenuActionsContext value={actionsFor}>
          <CommunityMediaPolicyProvider community={community}>
            <CallRoomHost
              {...stage}
              serverUrl={token.url}
              token={token.token}
              renewToken={async () => {
                const renewed = await renewToken();
                if (renewed) await whenAnnounced(renewed.identity);
                return renewed;
              }}
              whenReady={async () => whenAnnounced(token.identity)}
              room={room}
              placeBar={placeBar}
              label={<ChannelCallLabel host={names.host} channel={names.channel} onFocus={focus} />}
              onDisconnected={(reason) => {
                logCallEnd('tavrine voice', reason);
                onLeave();
              }}
            />
          </CommunityMediaPolicyProvider>
        </VoiceMenuActionsContext>
      </CallFeaturesContext>
    </CallIdentityContext>
  );
}

const NOTHING_SENT = { muted: true, camera: false, screen: false };

/** The state of this device's tracks, as announced to the others. */
function useSending(room: Room | undefined): VoiceFlags {
  const own = useSyncExternalStore(
    (onChange) => (room ? watchRoom(room, onChange) : () => {}),
    () => room && roomState(room).participants.find(({ isLocal }) => isLocal),
  );
  return own ? { muted: !own.hasMicrophone, camera: own.hasCamera, screen: own.hasScreenShare } : NOTHING_SENT;
}

function useConnected(room: Room | undefined): ReadonlySet<MediaIdentity> {
  // A string, so that the snapshot is equal while the same people are there.
  const identities = useSyncExternalStore(
    (onChange) => (room ? watchRoom(room, onChange) : () => {}),
    () => [...(room?.remoteParticipants.keys() ?? [])].join('\n'),
  );
  return new Set(identities.split('\n'));
}

function useCommunityIcon(control: ControlState | undefined): string | undefined {
  const servers = useBlossomServers();
  const policy = useMediaPolicy();
  const icon = control?.metadata?.icon;
  const image = isEncryptedImageRef(icon) ? icon : undefined;
  return useCallNotificationIcon(image?.hash, async () => image && encryptedImageThumbnail(image, { servers, policy }));
}
