import { type LocalParticipant, Track } from 'livekit-client';

/**
 * Muted means silent: where the media client fails, the device's microphone is let go. To ask the client again proves
 * nothing, since it counts a track as muted before it has silenced it.
 */
export async function muteMicrophone(participant: LocalParticipant): Promise<void> {
  try {
    await participant.setMicrophoneEnabled(false);
  } catch (error) {
    console.warn('failed to mute the microphone, so it is stopped', error);
    const track = participant.getTrackPublication(Track.Source.Microphone)?.track;
    if (!track) return;
    track.stop();
    await participant.unpublishTrack(track).catch(() => {}); // It is silent already.
  }
}
