import { useQuery } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { defaultVoiceBrokers, requestVoiceTokenFromAny } from '#src/core/voice/brokers.ts';
import { thumbnailFromUrl } from '#src/media/encrypted/image-thumbnail.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useProfileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { CallIdentityContext } from '../../context.ts';
import { deriveDmCallKeys } from '../../direct/dm-call-keys.ts';
import type { CallIdentityResolver, DmCallTarget } from '../../types.ts';
import { SharedKeyProvider } from '../connection/frame-keys.ts';
import { logCallEnd, useEncryptedRoom } from '../connection/use-encrypted-room.ts';
import { CallErrorBar, type RoomProps } from '../host/call-bars.tsx';
import { CallRoomHost } from '../host/call-room-host.tsx';
import { RequestingAccess } from '../host/requesting-access.tsx';
import { useCallNotificationIcon } from '../host/use-call-notification-icon.ts';
import { useCallPlace } from '../use-call-place.ts';
import { sendHangUp, watchPeerLeaving } from './end-with-peer.ts';

interface DmCallRoomProps extends RoomProps {
  readonly ctx: DmCallTarget;
  readonly exiting: boolean;
}

/** A direct call between two people, who share one key. */
export function DmCallRoom({ ctx, exiting, onLeave, placeBar, ...stage }: DmCallRoomProps) {
  const { callId, peer, secretHex } = ctx;
  const self = useCurrentUser().user?.pubkey;
  const token = useDmCallToken(ctx);
  const { encrypted, error } = useEncryptedRoom(callId, async () => {
    const keys = new SharedKeyProvider();
    await keys.setSharedMaterial(deriveDmCallKeys(secretHex).mediaKey);
    return keys;
  });
  const room = encrypted?.room;
  const leave = useEffectEvent(onLeave);
  useEffect(() => (room ? watchPeerLeaving(room, () => leave()) : undefined), [room]);
  useEffect(() => {
    if (exiting && room) sendHangUp(room);
  }, [exiting, room]);

  const { metadata } = useAuthor(peer).data ?? {};
  const picture = useProxiedMediaUrl(metadata?.picture?.startsWith('https://') ? metadata.picture : undefined);
  const icon = useCallNotificationIcon(picture, () => thumbnailFromUrl(picture));
  const focus = useCallPlace(buildRoutePath({ kind: 'dm', peer }), {
    title: useProfileDisplayName(metadata, peer),
    ...(icon && { icon }),
  });

  // An established call doesn't need a new token.
  const failure = error ?? (token.data ? undefined : token.error);
  if (failure) return <CallErrorBar placeBar={placeBar} error={failure} onLeave={onLeave} />;
  if (!token.data || !room) return <RequestingAccess placeBar={placeBar} />;
  const resolveIdentity: CallIdentityResolver = (identity) => ({
    pubkey: self && (identity === token.data.identity || identity === room.localParticipant.identity) ? self : peer,
    verified: true,
    role: 'member',
  });
  return (
    <CallIdentityContext value={resolveIdentity}>
      <CallRoomHost
        {...stage}
        serverUrl={token.data.url}
        token={token.data.token}
        renewToken={async () => (await token.refetch({ throwOnError: true })).data}
        room={room}
        joinUnmuted
        placeBar={placeBar}
        label={
          <button type="button" onClick={focus} className="min-w-0 truncate text-start font-medium">
            <UserName pubkey={peer} />
          </button>
        }
        onDisconnected={(reason) => {
          logCallEnd('dm voice', reason);
          onLeave();
        }}
      />
    </CallIdentityContext>
  );
}

const useDmCallToken = ({ broker, callId, secretHex }: DmCallTarget) =>
  useQuery({
    queryKey: ['dm', 'av-token', callId, broker],
    queryFn: () => requestVoiceTokenFromAny([broker, ...defaultVoiceBrokers()], deriveDmCallKeys(secretHex).room),
    staleTime: Number.POSITIVE_INFINITY,
    gcTime: 0,
    retry: 1,
    networkMode: 'always',
    refetchOnMount: false,
    refetchOnWindowFocus: false,
    refetchOnReconnect: false,
  });
