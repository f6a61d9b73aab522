import { useQueryClient } from '@tanstack/react-query';
import { Track } from 'livekit-client';
import { useEffect, useEffectEvent, useState, useSyncExternalStore, type ReactNode } from 'react';
import { every } from '#src/core/clock.ts';
import { useFullscreenElement } from '#src/shell/gestures/use-fullscreen-element.ts';
import { PortalContainerContext } from '#src/shell/ui/overlays/portal-container.ts';
import { useCallFeatures, useCallIdentityResolver } from '../context.ts';
import { roomState, useMediaRoom, watchRoom } from '../rooms/room-state.ts';
import { subscribeVoicePermissions, voiceMaySpeak } from '../signals/permission-resolver.ts';
import { cachedDisplayName } from './cached-display-name.ts';
import { CallRecorder } from './call-recorder.ts';
import { CallRecorderDialog } from './call-recorder-dialog.tsx';
import { CallRecorderContext } from './recorder-context.ts';
import { selectRecordingSources } from './recording-sources.ts';
import { isCallRecordingSupported } from './recording-support.ts';

const REFRESH_MS = 2_000;

/** Must be inside a media room, which it records on request. */
export function CallRecorderProvider({ children }: { readonly children: ReactNode }) {
  const { recording: signals } = useCallFeatures();
  const [recorder] = useState(() => new CallRecorder());
  const state = useSyncExternalStore(recorder.subscribe, recorder.read);
  const [isOpen, setOpen] = useState(false);
  const fullscreenElement = useFullscreenElement();
  const available = signals !== undefined && isCallRecordingSupported();

  const announce = useEffectEvent(async (isOn: boolean) => (await signals?.announce(isOn)) ?? false);
  const names = useEffectEvent(() => signals?.names);
  useEffect(
    () =>
      recorder.attend({
        announce: (isOn) => announce(isOn),
        names: () => names(),
      }),
    [recorder],
  );
  useRecordedVoices(recorder, state.status === 'recording');

  return (
    <CallRecorderContext
      value={{ ...state, available, openDialog: () => setOpen(true), stop: () => void recorder.stop() }}
    >
      {children}
      {available && (
        <PortalContainerContext value={fullscreenElement}>
          <CallRecorderDialog
            {...state}
            open={isOpen}
            onOpenChange={setOpen}
            onStart={(settings, destination) => void recorder.start(settings, destination)}
            onStop={() => void recorder.stop()}
          />
        </PortalContainerContext>
      )}
    </CallRecorderContext>
  );
}

/** Records only people who are in the room, are allowed to speak and haven't objected. */
function useRecordedVoices(recorder: CallRecorder, isRecording: boolean): void {
  const room = useMediaRoom();
  const queryClient = useQueryClient();
  const resolveIdentity = useCallIdentityResolver();
  const refusing = useCallFeatures().recording?.refusing;
  const refresh = useEffectEvent(() => {
    const participants = roomState(room).participants.map(({ identity, isLocal, tracks }) => {
      const microphone = tracks.find(({ source }) => source === Track.Source.Microphone);
      return { identity, isLocal, micTrack: microphone?.track?.mediaStreamTrack };
    });
    const displayName = (pubkey: string) => cachedDisplayName(queryClient, pubkey);
    const rules = { resolveIdentity, displayName, maySpeak: voiceMaySpeak };
    // Without signals nobody could object, so nobody is recorded.
    recorder.setSources(refusing ? selectRecordingSources(participants, { ...rules, refusing }) : []);
  });
  useEffect(() => {
    if (!isRecording) return undefined;
    const stops = [
      every(REFRESH_MS, () => refresh()),
      watchRoom(room, () => refresh()),
      subscribeVoicePermissions(() => refresh()),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [room, isRecording]);
  useEffect(() => {
    if (isRecording) refresh();
  }, [isRecording, resolveIdentity, refusing]);
}
