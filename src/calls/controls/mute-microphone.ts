import { type LocalParticipant, Track } from 'livekit-client';

/**
 * Muting must always silence the microphone. If the media client fails, the microphone's track is stopped. Checking the
 * client's state wouldn't help, because it marks a track as muted before silencing it.
 */
export async function muteMicrophone(participant: LocalParticipant): Promise<void> {
  try {
    await participant.setMicrophoneEnabled(false);
  } catch (error) {
    console.warn('failed to mute the microphone, so it is stopped', error);
    const track = participant.getTrackPublication(Track.Source.Microphone)?.track;
    if (!track) return;
    track.stop();
    await participant.unpublishTrack(track).catch(() => {}); // The track has already been stopped.
  }
}
