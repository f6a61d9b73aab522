import { Track } from 'livekit-client';
import { useEffect, useEffectEvent } from 'react';
import { isNativeCallAvailable, nativeCall, onNativeCallEvent } from '#src/core/native/ongoing-call.ts';
import { useMicToggle } from '../../controls/use-mic-toggle.ts';
import { useOwnParticipant } from '../room-state.ts';

/** The microphone in Android's notification of the call. */
export const NativeCallMic = () => isNativeCallAvailable() && <MicInNotification />;

function MicInNotification(): null {
  const { isMicrophoneEnabled, toggle } = useMicToggle();
  const published = useOwnParticipant()?.tracks.some(({ source }) => source === Track.Source.Microphone) === true;
  useEffect(() => {
    nativeCall.setMic({ muted: !isMicrophoneEnabled, published }).catch(() => {}); // It only shows it.
  }, [isMicrophoneEnabled, published]);
  const press = useEffectEvent(() => void toggle());
  useEffect(() => onNativeCallEvent('toggleMute', () => press()), []);
  return null;
}
