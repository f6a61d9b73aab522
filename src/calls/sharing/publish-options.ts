// Options for capturing and publishing a shared screen.
import {
  AudioPresets,
  type ScreenShareCaptureOptions,
  type TrackPublishOptions,
  type VideoEncoding,
  VideoPreset,
} from 'livekit-client';
import { resolutionOf, type ScreenShareQuality } from './quality.ts';

/** A screen's audio is music as often as speech, so noise suppression and gain control would damage it. */
const SCREEN_AUDIO = {
  restrictOwnAudio: true,
  autoGainControl: false,
  noiseSuppression: false,
  channelCount: 2,
  sampleRate: 48_000,
};

export function screenShareCaptureOptions(quality: ScreenShareQuality): ScreenShareCaptureOptions {
  const { width, height } = resolutionOf(quality);
  return {
    audio: quality.captureAudio && SCREEN_AUDIO,
    contentHint: 'detail',
    resolution: { width, height, frameRate: quality.frameRate },
  };
}

export function screenShareVideoConstraints(quality: ScreenShareQuality): MediaTrackConstraints {
  const { width, height } = resolutionOf(quality);
  const atMost = (value: number) => ({ ideal: value, max: value });
  return { width: atMost(width), height: atMost(height), frameRate: atMost(quality.frameRate) };
}

/** For a capture that doesn't go through the media client. */
export const screenShareDisplayMediaConstraints = (quality: ScreenShareQuality): DisplayMediaStreamOptions => ({
  audio: quality.captureAudio && SCREEN_AUDIO,
  video: screenShareVideoConstraints(quality),
});

export const screenShareAudioPublishOptions: TrackPublishOptions = {
  audioPreset: AudioPresets.musicHighQualityStereo,
  forceStereo: true,
  dtx: false,
  red: false,
};

export function screenSharePublishOptions(quality: ScreenShareQuality): TrackPublishOptions {
  const { codec, delivery, maxBitrate, frameRate } = quality;
  const encoding: VideoEncoding = { maxBitrate, maxFramerate: frameRate, priority: 'medium' };
  return {
    ...screenShareAudioPublishOptions,
    videoCodec: codec,
    simulcast: delivery === 'adaptive',
    degradationPreference: 'maintain-resolution',
    screenShareEncoding: encoding,
    screenShareSimulcastLayers: delivery === 'adaptive' ? [halfLayer(quality)] : [],
  };
}

function halfLayer(quality: ScreenShareQuality): VideoPreset {
  const { width, height } = resolutionOf(quality);
  return new VideoPreset({
    width: Math.floor(width / 2),
    height: Math.floor(height / 2),
    maxBitrate: halfLayerBitrate(quality.maxBitrate),
    maxFramerate: quality.frameRate,
    priority: 'medium',
  });
}

export const halfLayerBitrate = (maxBitrate: number): number => Math.max(150_000, Math.round(maxBitrate / 4));
