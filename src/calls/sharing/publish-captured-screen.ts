import { type LocalParticipant, Track } from 'livekit-client';
import { availableScreenShareCodecs, fitCodecToAvailable } from './codecs.ts';
import { screenSharePublishOptions } from './publish-options.ts';
import { loadScreenShareQuality } from './stored-quality.ts';

/** Shares a screen that was captured for the desktop shell by the page's own connection. */
export async function publishCapturedScreen(
  participant: LocalParticipant,
  picture: MediaStreamTrack,
  sound: MediaStreamTrack | undefined,
): Promise<void> {
  const codecs = availableScreenShareCodecs({ endToEndEncrypted: true, customHevc: false });
  const options = screenSharePublishOptions(fitCodecToAvailable(loadScreenShareQuality(), codecs));
  await participant.publishTrack(picture, { ...options, source: Track.Source.ScreenShare });
  if (sound) await participant.publishTrack(sound, { ...options, source: Track.Source.ScreenShareAudio });
}
