// Changes the quality or the source of a screen that is being shared, without ending the share.
import {
  type LocalParticipant,
  type LocalTrackPublication,
  type LocalVideoTrack,
  Track,
  type TrackPublishOptions,
} from 'livekit-client';
import { reasonOf } from '#src/core/reason-of.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  screenShareAudioPublishOptions,
  screenShareDisplayMediaConstraints,
  screenSharePublishOptions,
  screenShareVideoConstraints,
} from './publish-options.ts';
import { sanitizeScreenShareQuality, type ScreenShareQuality } from './quality.ts';
import { loadScreenShareQuality } from './stored-quality.ts';

const MESSAGES = messageDescriptorMap({
  nothingToUpdate: { id: 'screenShareQuality.nothingToUpdate', defaultMessage: 'No active screen share to update.' },
  nothingToSwitch: { id: 'screenShareQuality.nothingToSwitch', defaultMessage: 'No active screen share to switch.' },
  noVideoTrack: {
    id: 'screenShareQuality.noVideoTrack',
    defaultMessage: 'The selected source did not provide a video track.',
  },
  audioLeftBehind: {
    id: 'screenShareQuality.audioLeftBehind',
    defaultMessage: 'Sharing the new source, but its audio could not follow: {reason}',
  },
});

/** The media client sets this bitrate on a layer that nobody watches. */
const PAUSED_BITRATE = 10;

interface SharedScreen {
  readonly publication: LocalTrackPublication;
  readonly track: LocalVideoTrack;
}

export async function retuneScreenShare(participant: LocalParticipant, wanted: ScreenShareQuality): Promise<void> {
  const quality = sanitizeScreenShareQuality(wanted);
  const shared = sharedScreen(participant);
  if (!shared) throw new Error(translate(MESSAGES.nothingToUpdate));
  const { publication, track } = shared;
  const capture = track.mediaStreamTrack;
  const before = { constraints: constraintsOf(capture), options: publication.options };
  const restore = rememberOptions(shared);
  const options = screenSharePublishOptions(quality);
  const { videoCodec = 'vp8', simulcast = true } = track.publishOptions ?? {};
  const isRepublished = options.videoCodec !== videoCodec || options.simulcast !== simulcast;
  try {
    await capture.applyConstraints(screenShareVideoConstraints(quality));
    if (isRepublished) {
      // The media client chooses the scalability mode by codec.
      mergeOptions(shared, { ...options, scalabilityMode: undefined });
      capture.contentHint = 'detail';
      await participant.unpublishTrack(track, false);
      await participant.publishTrack(track, publication.options);
    } else {
      mergeOptions(shared, { ...options, simulcast });
      await track.replaceTrack(capture, track.isUserProvided);
    }
    await confirmScreenShareCeiling(participant, quality);
  } catch (error) {
    restore();
    await capture.applyConstraints(before.constraints).catch(() => {}); // the original error is reported
    if (isRepublished && !sharedScreen(participant)) await shareAgain(participant, track, before.options);
    throw error;
  }
}

async function shareAgain(
  participant: LocalParticipant,
  track: LocalVideoTrack,
  options: TrackPublishOptions | undefined,
): Promise<void> {
  try {
    await participant.publishTrack(track, options);
  } catch (error) {
    console.warn('failed to restore screen-share publication', error);
  }
}

/** Replaces the shared screen or window, and its audio, with another. */
export async function switchScreenShareSource(
  participant: LocalParticipant,
  wanted: ScreenShareQuality = loadScreenShareQuality(),
  capture = captureDisplay,
): Promise<void> {
  const quality = sanitizeScreenShareQuality(wanted);
  const shared = sharedScreen(participant);
  if (!shared) throw new Error(translate(MESSAGES.nothingToSwitch));
  const stream = await capture(quality);
  const [picture] = stream.getVideoTracks();
  const [sound] = stream.getAudioTracks();
  const kept = new Set<MediaStreamTrack>();
  try {
    if (!picture) throw new Error(translate(MESSAGES.noVideoTrack));
    await switchPicture(shared, picture, quality);
    kept.add(picture);
    try {
      await confirmScreenShareCeiling(participant, quality);
      await switchSound(participant, sound);
      if (sound) kept.add(sound);
    } catch (error) {
      throw new VideoAdoptedError(error);
    }
  } finally {
    for (const track of stream.getTracks()) if (!kept.has(track)) track.stop();
  }
}

const captureDisplay = (quality: ScreenShareQuality): Promise<MediaStream> =>
  navigator.mediaDevices.getDisplayMedia(screenShareDisplayMediaConstraints(quality));

async function switchPicture(
  shared: SharedScreen,
  picture: MediaStreamTrack,
  quality: ScreenShareQuality,
): Promise<void> {
  const { track } = shared;
  const restore = rememberOptions(shared);
  const { videoCodec, simulcast } = track.publishOptions ?? {};
  mergeOptions(shared, { ...screenSharePublishOptions(quality), videoCodec, simulcast });
  picture.contentHint = track.mediaStreamTrack.contentHint || 'detail';
  try {
    await track.replaceTrack(picture, false);
  } catch (error) {
    restore();
    throw error;
  }
}

async function switchSound(participant: LocalParticipant, sound: MediaStreamTrack | undefined): Promise<void> {
  const before = participant.getTrackPublication(Track.Source.ScreenShareAudio)?.audioTrack;
  if (sound && before) {
    await before.replaceTrack(sound, false);
  } else if (sound) {
    const options = { ...screenShareAudioPublishOptions, source: Track.Source.ScreenShareAudio };
    await participant.publishTrack(sound, options);
  } else if (before) {
    await participant.unpublishTrack(before);
  }
}

class VideoAdoptedError extends Error {
  constructor(cause: unknown) {
    super(translate(MESSAGES.audioLeftBehind, { reason: reasonOf(cause) }), { cause });
  }
}

/** The new video is already being shared, so the old source can't be restored. */
export const isVideoAdoptedError = (error: unknown): boolean => error instanceof VideoAdoptedError;

export const isAudioSourceError = (error: unknown): boolean =>
  error instanceof Error && error.name === 'NotReadableError' && /audio source/i.test(error.message);

/** Sets the chosen limits on the browser's encoder, because the media client loses them with some changes. */
async function confirmScreenShareCeiling(
  participant: LocalParticipant,
  { maxBitrate, frameRate }: ScreenShareQuality,
): Promise<void> {
  const sender = sharedScreen(participant)?.track.sender;
  if (!sender) return;
  try {
    const parameters = sender.getParameters();
    const full = fullLayer(parameters.encodings ?? []);
    if (!full || full.maxBitrate === PAUSED_BITRATE) return;
    full.maxBitrate = maxBitrate;
    full.maxFramerate = frameRate;
    // Browsers accept a priority only on the first layer.
    if (full === parameters.encodings[0]) Object.assign(full, { priority: 'medium', networkPriority: 'medium' });
    await sender.setParameters(parameters);
  } catch (error) {
    console.warn('failed to confirm screen-share sender ceiling', error);
  }
}

const fullLayer = (encodings: readonly RTCRtpEncodingParameters[]): RTCRtpEncodingParameters | undefined =>
  encodings.find(({ rid }) => rid === 'f') ??
  encodings.toSorted((a, b) => (a.scaleResolutionDownBy ?? 1) - (b.scaleResolutionDownBy ?? 1))[0];

function sharedScreen(participant: LocalParticipant): SharedScreen | undefined {
  const publication = participant.getTrackPublication(Track.Source.ScreenShare);
  const track = publication?.videoTrack;
  return publication && track && { publication, track };
}

function rememberOptions({ publication, track }: SharedScreen): () => void {
  const { options } = publication;
  const { publishOptions, lastEncodedDimensions } = track;
  return () => {
    publication.options = options;
    track.publishOptions = publishOptions;
    track.lastEncodedDimensions = lastEncodedDimensions;
  };
}

/** Clearing the last dimensions makes the media client compute its layers again. */
function mergeOptions({ publication, track }: SharedScreen, options: TrackPublishOptions): void {
  track.publishOptions = { ...track.publishOptions, ...options };
  publication.options = { ...publication.options, ...options };
  track.lastEncodedDimensions = undefined;
}

function constraintsOf(capture: MediaStreamTrack): MediaTrackConstraints {
  const constraints = capture.getConstraints();
  if (constraints.width || constraints.height || constraints.frameRate) return constraints;
  const { width, height, frameRate } = capture.getSettings();
  const atMost = (value: number | undefined) => (value === undefined ? undefined : { ideal: value, max: value });
  return { width: atMost(width), height: atMost(height), frameRate: atMost(frameRate) };
}
