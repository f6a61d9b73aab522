import { type Room, Track } from 'livekit-client';
import { reasonOr } from '#src/core/reason-of.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { playMuteTone, playUnmuteTone } from '../audio/tones.ts';
import { toggleWaitingDevice, useWaitingDevices } from '../rooms/connection/waiting-devices.ts';
import { useMediaRoom, useOwnParticipant } from '../rooms/room-state.ts';
import { muteMicrophone } from './mute-microphone.ts';
import { type PushToTalkRuntime, requestPushToTalkRelease, usePushToTalkRuntime } from './push-to-talk.ts';

const MESSAGES = messageDescriptorMap({
  unmuteFailed: { id: 'useMicToggle.unmuteFailed', defaultMessage: "Couldn't unmute" },
  micUnavailable: { id: 'useMicToggle.micUnavailable', defaultMessage: 'The microphone is unavailable.' },
});

export interface MicToggle {
  readonly isMicrophoneEnabled: boolean;
  readonly pushToTalk: PushToTalkRuntime;
  readonly toggle: () => Promise<void>;
}

/** All controls use this to turn the microphone on and off. */
export function useMicToggle(): MicToggle {
  const { formatMessage } = useAppIntl();
  const room = useMediaRoom();
  const pushToTalk = usePushToTalkRuntime();
  const isSending = useOwnParticipant()?.hasMicrophone === true;
  const waiting = useWaitingDevices(room);
  const isMicrophoneEnabled = waiting?.has(Track.Source.Microphone) ?? isSending;

  const toggle = async () => {
    if (waiting && !pushToTalk.ready) {
      if (isMicrophoneEnabled) playMuteTone();
      else playUnmuteTone();
      return toggleWaitingDevice(room, Track.Source.Microphone);
    }
    if (pushToTalk.ready || isMicrophoneEnabled) {
      playMuteTone();
      if (pushToTalk.ready) requestPushToTalkRelease();
      return muteMicrophone(room.localParticipant);
    }
    playUnmuteTone();
    try {
      await unmute(room).catch((error: unknown) => {
        console.warn('failed to toggle microphone', error);
        return unmute(room);
      });
    } catch (error) {
      toast({
        title: formatMessage(MESSAGES.unmuteFailed),
        description: reasonOr(error, formatMessage(MESSAGES.micUnavailable)),
        variant: 'destructive',
      });
    }
  };
  return { isMicrophoneEnabled, pushToTalk, toggle };
}

async function unmute(room: Room): Promise<void> {
  // Also starts playback, because this press gives the permission that the browser requires.
  if (!room.canPlaybackAudio) await room.startAudio();
  await room.localParticipant.setMicrophoneEnabled(true);
}
