import { type DisconnectReason, Room, type RoomOptions } from 'livekit-client';
import { useEffect, useEffectEvent, useState, type ReactNode } from 'react';
import { ServerScopeProvider } from '#src/accounts/lists/server-profile/server-scope.tsx';
import type { Release } from '#src/core/contracts/release.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { applyPreferredAudioOutput, keepAudioContextRunning } from '../../audio/audio-output.ts';
import { VoiceBar } from '../../audio/voice-bar.tsx';
import { RejoiningContext } from '../../context.ts';
import { OwnScreenProvider } from '../../controls/screen-share/own-screen-provider.tsx';
import { CallRecorderProvider } from '../../recorder/call-recorder-provider.tsx';
import { RecordingNotices } from '../../recorder/recording-notices.tsx';
import { CallStage } from '../../stage/call-stage.tsx';
import { connectRoom, type RoomAccess } from '../connection/connect-room.ts';
import { filterPrivateIceCandidates } from '../connection/private-ice.ts';
import { MediaRoomContext } from '../room-state.ts';
import { CallTones } from '../services/call-tones.ts';
import { followDeviceChoice, suppressNoise } from '../services/devices.ts';
import { holdCallDevice } from '../services/hold-call-device.ts';
import { NativeCallMic } from '../services/native-call-mic.tsx';
import { PublishPeople, PublishSpeakers } from '../services/publish-activity.ts';
import { PushToTalkDriver } from '../services/push-to-talk-driver.ts';
import { RemoteAudio } from '../services/remote-audio.tsx';
import { SpeakingProvider } from '../services/speaking.tsx';
import { StreamWatchingProvider } from '../services/stream-watching.tsx';
import { unmuteOnJoin } from '../services/unmute-on-join.ts';
import { PrioritySpeakers } from '../services/volumes.ts';
import { CallProgressBar, type PlaceBar, type PlaceStage } from './call-bars.tsx';
import { useAndroidMicHold } from './use-android-mic-hold.ts';

export interface CallRoomHostProps {
  /** The URL of the media server. */
  readonly serverUrl: string;
  readonly token: string;
  /**
   * Called if the connection was lost and `token` doesn't restore it; if undefined, only `token` is tried. Rejects if
   * there are no new credentials, in which case the last ones are tried again.
   */
  readonly renewToken?: (() => Promise<RoomAccess | undefined>) | undefined;
  /** Called before the first connection of each room, which waits until it resolves. Never rejects. */
  readonly whenReady?: (() => Promise<unknown>) | undefined;
  /** A room created for this call; if undefined, one is created from `options`. */
  readonly room?: Room | undefined;
  readonly options?: RoomOptions | undefined;
  /** Called when the connection has ended permanently. */
  readonly onDisconnected: (reason?: DisconnectReason) => void;
  readonly placeBar: PlaceBar;
  readonly placeStage: PlaceStage;
  readonly stageOpen: boolean;
  /** The name of the call in its bar. */
  readonly label: ReactNode;
  /** For a relay group's call: the relay whose member profiles apply. */
  readonly scopeRelayUrl?: string | undefined;
  readonly joinUnmuted?: boolean;
}

const OPENING_MIC = messageDescriptor({
  id: 'persistentVoiceRoom.openingMic',
  defaultMessage: 'Opening the microphone…',
});

/** Connects a media room and mounts everything that works within it. */
export function CallRoomHost(props: CallRoomHostProps) {
  const { formatMessage } = useAppIntl();
  return useAndroidMicHold() ? (
    <ConnectedRoom {...props} />
  ) : (
    <CallProgressBar placeBar={props.placeBar} label={formatMessage(OPENING_MIC)} />
  );
}

/** Services that run in every room. */
const SERVICES: readonly ((room: Room) => Release)[] = [
  keepAudioContextRunning,
  applyPreferredAudioOutput,
  holdCallDevice,
  followDeviceChoice,
  suppressNoise,
];

function ConnectedRoom({
  joinUnmuted,
  label,
  options,
  placeBar,
  placeStage,
  scopeRelayUrl,
  ...props
}: CallRoomHostProps) {
  const [made] = useState(() => props.room ?? new Room(options));
  // A channel with new keys gets another room, which everything here then uses.
  const room = props.room ?? made;
  const isRejoining = useConnection(room, props);
  useEffect(() => {
    const services = joinUnmuted ? [...SERVICES, unmuteOnJoin] : SERVICES;
    const releases = services.map((start) => start(room));
    return () => {
      for (const release of releases) release();
    };
  }, [room, joinUnmuted]);
  const inScope = (part: ReactNode) =>
    scopeRelayUrl ? <ServerScopeProvider relayUrl={scopeRelayUrl}>{part}</ServerScopeProvider> : part;
  return (
    <MediaRoomContext value={room}>
      <RejoiningContext value={isRejoining}>
        <StreamWatchingProvider>
          <RemoteAudio />
          <CallTones />
          <PushToTalkDriver />
          <PublishPeople />
          <NativeCallMic />
          <PrioritySpeakers />
          <SpeakingProvider>
            <PublishSpeakers />
            <CallRecorderProvider>
              <RecordingNotices />
              <OwnScreenProvider>
                {placeStage(inScope(<CallStage open={props.stageOpen} />))}
                {placeBar(inScope(<VoiceBar label={label} compact />), inScope(<VoiceBar label={label} />), true)}
              </OwnScreenProvider>
            </CallRecorderProvider>
          </SpeakingProvider>
        </StreamWatchingProvider>
      </RejoiningContext>
    </MediaRoomContext>
  );
}

type ConnectionProps = Pick<CallRoomHostProps, 'serverUrl' | 'token' | 'renewToken' | 'onDisconnected' | 'whenReady'>;

/** Connects the room, which then reconnects automatically. Returns whether it is reconnecting. */
function useConnection(room: Room, { serverUrl, token, ...props }: ConnectionProps): boolean {
  const [isRejoining, setRejoining] = useState(false);
  useEffect(() => filterPrivateIceCandidates(serverUrl), [serverUrl]);
  const access = useEffectEvent(() => ({ url: serverUrl, token }));
  const whenReady = useEffectEvent(async () => props.whenReady?.());
  const canRenew = props.renewToken !== undefined;
  const renewAccess = useEffectEvent(async () => props.renewToken?.());
  const onEnd = useEffectEvent((reason?: DisconnectReason) => props.onDisconnected(reason));
  useEffect(
    () =>
      connectRoom(room, {
        access: access(),
        whenReady: () => whenReady(),
        renewAccess: canRenew ? () => renewAccess() : undefined,
        onRejoiningChange: setRejoining,
        onEnd: (reason) => onEnd(reason),
      }),
    [room, canRenew],
  );
  return isRejoining;
}
