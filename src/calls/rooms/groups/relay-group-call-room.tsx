import { useQuery } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef } from 'react';
import { serverKey } from '#src/accounts/lists/groups/group-list.ts';
import { useUserGroupList } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useBlossomServers, useMediaPolicy, useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { sanitizeMediaUrl } from '#src/core/urls/sanitize-url.ts';
import { useGroup } from '#src/groups/data/use-group.ts';
import { thumbnailFromUrl } from '#src/media/encrypted/image-thumbnail.ts';
import { roomIdentity } from '#src/notify/identities/room-identity.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useRelayLivekitToken } from '../../signals/use-voice-token.ts';
import type { RelayGroupCallTarget } from '../../types.ts';
import { useVoiceRoomOptions } from '../connection/create-voice-room.ts';
import { logCallEnd } from '../connection/use-encrypted-room.ts';
import { CallErrorBar, ChannelCallLabel, type RoomProps } from '../host/call-bars.tsx';
import { CallRoomHost } from '../host/call-room-host.tsx';
import { RequestingAccess } from '../host/requesting-access.tsx';
import { useCallNotificationIcon } from '../host/use-call-notification-icon.ts';
import { toastCallLeft } from '../toast-call-left.ts';
import { useCallPlace } from '../use-call-place.ts';

interface RelayGroupCallRoomProps extends RoomProps {
  readonly call: RelayGroupCallTarget;
}

/** The call of a relay group. The relay controls access, and its media server could listen. */
export function RelayGroupCallRoom({ call, onLeave, placeBar, ...stage }: RelayGroupCallRoomProps) {
  const { groupId, relayUrl } = call;
  const token = useRelayLivekitToken(relayUrl, groupId, true);
  const options = useVoiceRoomOptions();
  const { icon: picture, name, relayName } = useNames(call);
  const icon = useCallNotificationIcon(picture, () => thumbnailFromUrl(picture));
  const path = buildRoutePath({ kind: 'nip29', relayUrl: relayUrl as RelayUrl, groupId });
  useLeavingWithGroup(call, `#${name}`, onLeave);
  const focus = useCallPlace(path, { title: `#${name}`, subtitle: relayName, ...(icon && { icon }) });

  // An established call doesn't need a new token.
  if (token.error && !token.data) return <CallErrorBar placeBar={placeBar} error={token.error} onLeave={onLeave} />;
  if (!token.data) return <RequestingAccess placeBar={placeBar} />;
  return (
    <CallRoomHost
      {...stage}
      serverUrl={token.data.url}
      token={token.data.token}
      renewToken={async () => (await token.refetch({ throwOnError: true })).data}
      options={options}
      scopeRelayUrl={relayUrl}
      placeBar={placeBar}
      label={<ChannelCallLabel host={relayName} channel={name} onFocus={focus} />}
      onDisconnected={(reason) => {
        logCallEnd('voice', reason);
        onLeave();
      }}
    />
  );
}

/** Ends the call when the user leaves the group, is removed from it, or removes it or its server from their list. */
function useLeavingWithGroup({ groupId, relayUrl }: RelayGroupCallTarget, place: string, onLeave: () => void) {
  const { data: list } = useUserGroupList();
  const { data: group } = useGroup(relayUrl as RelayUrl, groupId);
  const self = useCurrentUser().user?.pubkey;
  const server = serverKey(relayUrl);
  const ties =
    list &&
    group &&
    [
      ...group.members.filter((member) => member === self),
      ...list.servers.filter((url) => serverKey(url) === server),
      ...list.groups.filter(({ id, relay }) => id === groupId && serverKey(relay) === server),
    ].length;
  const before = useRef(ties);
  const leave = useEffectEvent(() => {
    toastCallLeft('noMember', place);
    onLeave();
  });
  useEffect(() => {
    if (ties !== undefined && ties < (before.current ?? 0)) leave();
    before.current = ties;
  }, [ties]);
}

function useNames({ groupId, relayUrl }: RelayGroupCallTarget) {
  const sources = { mediaPolicy: useMediaPolicy(), blossomServers: useBlossomServers() };
  const { data: group } = useQuery({
    queryKey: ['nip29', 'call-names', relayUrl, groupId],
    queryFn: () => roomIdentity({ relay: relayUrl, groupId }, sources),
  });
  const relay = useRelayInfo(relayUrl).data;
  const relayIcon = useProxiedMediaUrl(sanitizeMediaUrl(relay?.icon));
  return {
    name: group?.title ?? 'voice',
    relayName: relay?.name || relayUrl.replace(/^wss?:\/\//, ''),
    icon: relayIcon ?? group?.image,
  };
}
