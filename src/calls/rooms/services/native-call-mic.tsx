import { Track } from 'livekit-client';
import { useEffect, useEffectEvent } from 'react';
import { isNativeCallAvailable, nativeCall, onNativeCallEvent } from '#src/core/native/ongoing-call.ts';
import { useMicToggle } from '../../controls/use-mic-toggle.ts';
import { useOwnParticipant } from '../room-state.ts';

/** The microphone's state and button in Android's call notification. */
export const NativeCallMic = () => isNativeCallAvailable() && <MicInNotification />;

function MicInNotification(): null {
  const { isMicrophoneEnabled, toggle } = useMicToggle();
  const published = useOwnParticipant()?.tracks.some(({ source }) => source === Track.Source.Microphone) === true;
  useEffect(() => {
    // Only the display in the notification is affected.
    nativeCall.setMic({ muted: !isMicrophoneEnabled, published }).catch(() => {});
  }, [isMicrophoneEnabled, published]);
  const press = useEffectEvent(() => void toggle());
  useEffect(() => onNativeCallEvent('toggleMute', () => press()), []);
  return null;
}
