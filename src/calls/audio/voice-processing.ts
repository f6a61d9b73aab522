import { type Room, Track } from 'livekit-client';
import {
  loadVoiceProcessing,
  micConstraints,
  saveVoiceProcessing,
  type VoiceProcessingSettings,
} from '#src/core/voice-preferences.ts';
import { applyRnnoise, isLocalAudioTrack } from './rnnoise.ts';

/** Changes a setting for the current call and stores it for later ones on this device. */
export async function changeVoiceProcessing(
  name: keyof VoiceProcessingSettings,
  isOn: boolean,
  { localParticipant, options }: Room,
): Promise<void> {
  const settings = { ...loadVoiceProcessing(), [name]: isOn };
  saveVoiceProcessing(settings);
  // Used when another microphone is opened later, after muting or a reconnect.
  if (name !== 'rnnoise') options.audioCaptureDefaults = { ...options.audioCaptureDefaults, [name]: isOn };
  const microphone = localParticipant.getTrackPublication(Track.Source.Microphone)?.track;
  if (!isLocalAudioTrack(microphone)) return;
  // Browsers apply their own filters only when a microphone is opened.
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
      // The previous microphone has already been closed. Pressing the microphone button opens a new one.
      await microphone.mute();
      return;
    }
  }
  await applyRnnoise(microphone, settings.rnnoise);
}
