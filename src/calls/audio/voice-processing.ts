import { type Room, Track } from 'livekit-client';
import {
  loadVoiceProcessing,
  micConstraints,
  saveVoiceProcessing,
  type VoiceProcessingSettings,
} from '#src/core/voice-preferences.ts';
import { applyRnnoise, isLocalAudioTrack } from './rnnoise.ts';

/** For this device's calls from now on, and for the one in this room. */
export async function changeVoiceProcessing(
  name: keyof VoiceProcessingSettings,
  isOn: boolean,
  { localParticipant, options }: Room,
): Promise<void> {
  const settings = { ...loadVoiceProcessing(), [name]: isOn };
  saveVoiceProcessing(settings);
  // Whoever is silent, or loses the connection, opens another microphone later.
  if (name !== 'rnnoise') options.audioCaptureDefaults = { ...options.audioCaptureDefaults, [name]: isOn };
  const microphone = localParticipant.getTrackPublication(Track.Source.Microphone)?.track;
  if (!isLocalAudioTrack(microphone)) return;
  // Browsers decide on their own filters when they open a microphone.
  if (name !== 'rnnoise') {
    const { deviceId } = microphone.constraints;
    try {
      await microphone.restartTrack({
        ...micConstraints(settings),
        voiceIsolation: false,
        ...(deviceId && { deviceId }),
      });
    } catch (error) {
      console.warn('failed to apply audio processing', error);
      // The old microphone is closed by now, and the next press on its button opens one.
      await microphone.mute();
      return;
    }
  }
  await applyRnnoise(microphone, settings.rnnoise);
}
