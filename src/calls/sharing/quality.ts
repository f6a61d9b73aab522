// How a shared screen is captured and sent.
import { flag, isRecord, number, oneOf, type Shape, valueOf } from '#src/core/shapes.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';

export interface ScreenShareQuality {
  readonly resolution: '720p' | '1080p' | '1440p' | '2160p';
  readonly frameRate: 5 | 15 | 30 | 60;
  readonly codec: 'vp8' | 'h264' | 'h265' | 'vp9' | 'av1';
  /** "adaptive" also sends a layer of half the size. */
  readonly delivery: 'full' | 'adaptive';
  /** In bits per second. */
  readonly maxBitrate: number;
  readonly captureAudio: boolean;
}

export type ScreenShareCodec = ScreenShareQuality['codec'];

export const DEFAULT_SCREEN_SHARE_QUALITY: ScreenShareQuality = {
  resolution: '1080p',
  frameRate: 30,
  codec: 'vp8',
  delivery: 'full',
  maxBitrate: 5_000_000,
  captureAudio: true,
};

export const MIN_BITRATE = 250_000;
export const MAX_BITRATE = 25_000_000;
const BITRATE_STEP = 250_000;

export interface ScreenShareResolution {
  readonly id: ScreenShareQuality['resolution'];
  readonly label: string;
  readonly width: number;
  readonly height: number;
}

export const SCREEN_SHARE_RESOLUTIONS: readonly ScreenShareResolution[] = [
  { id: '720p', label: '720p', width: 1280, height: 720 },
  { id: '1080p', label: '1080p', width: 1920, height: 1080 },
  { id: '1440p', label: '1440p', width: 2560, height: 1440 },
  { id: '2160p', label: '4K', width: 3840, height: 2160 },
];

export const SCREEN_SHARE_FRAME_RATES: readonly ScreenShareQuality['frameRate'][] = [5, 15, 30, 60];

const CODEC_TEXTS = messageDescriptorMap({
  vp8: { id: 'screenShareQuality.codec.vp8', defaultMessage: 'Best compatibility' },
  h264: { id: 'screenShareQuality.codec.h264', defaultMessage: 'Often hardware accelerated' },
  h265: { id: 'screenShareQuality.codec.h265', defaultMessage: 'Hardware and viewer support required' },
  vp9: { id: 'screenShareQuality.codec.vp9', defaultMessage: 'Better detail at lower bitrates' },
  av1: { id: 'screenShareQuality.codec.av1', defaultMessage: 'Best compression, highest encoder cost' },
});

/** In order of preference: the first codec that is available replaces one that isn't. */
export const SCREEN_SHARE_CODECS: readonly {
  readonly id: ScreenShareCodec;
  readonly label: string;
  readonly description: MessageDescriptor;
}[] = [
  { id: 'vp8', label: 'VP8', description: CODEC_TEXTS.vp8 },
  { id: 'h264', label: 'H.264', description: CODEC_TEXTS.h264 },
  { id: 'h265', label: 'H.265 / HEVC', description: CODEC_TEXTS.h265 },
  { id: 'vp9', label: 'VP9', description: CODEC_TEXTS.vp9 },
  { id: 'av1', label: 'AV1', description: CODEC_TEXTS.av1 },
];

const DELIVERY_TEXTS = messageDescriptorMap({
  full: { id: 'screenShareQuality.delivery.full.label', defaultMessage: 'Full quality' },
  fullDescription: {
    id: 'screenShareQuality.delivery.full.description',
    defaultMessage: 'Send one full-resolution stream to every viewer',
  },
  adaptive: { id: 'screenShareQuality.delivery.adaptive.label', defaultMessage: 'Adaptive' },
  adaptiveDescription: {
    id: 'screenShareQuality.delivery.adaptive.description',
    defaultMessage: 'Also send a half-resolution layer for smaller views',
  },
});

export const SCREEN_SHARE_DELIVERY_MODES: readonly {
  readonly id: ScreenShareQuality['delivery'];
  readonly label: MessageDescriptor;
  readonly description: MessageDescriptor;
}[] = [
  { id: 'full', label: DELIVERY_TEXTS.full, description: DELIVERY_TEXTS.fullDescription },
  { id: 'adaptive', label: DELIVERY_TEXTS.adaptive, description: DELIVERY_TEXTS.adaptiveDescription },
];

export const resolutionOf = ({ resolution }: Pick<ScreenShareQuality, 'resolution'>): ScreenShareResolution =>
  SCREEN_SHARE_RESOLUTIONS.find(({ id }) => id === resolution) ?? SCREEN_SHARE_RESOLUTIONS[1]!;

/** An invalid field gets its default; the others are kept. */
export function sanitizeScreenShareQuality(value: unknown): ScreenShareQuality {
  const input = isRecord(value) ? value : {};
  const field = <Name extends keyof ScreenShareQuality>(name: Name, shape: Shape<ScreenShareQuality[Name]>) =>
    valueOf(shape, input[name]) ?? DEFAULT_SCREEN_SHARE_QUALITY[name];
  return {
    resolution: field('resolution', oneOf(...SCREEN_SHARE_RESOLUTIONS.map(({ id }) => id))),
    frameRate: field('frameRate', oneOf(...SCREEN_SHARE_FRAME_RATES)),
    codec: field('codec', oneOf(...SCREEN_SHARE_CODECS.map(({ id }) => id))),
    delivery: field('delivery', oneOf(...SCREEN_SHARE_DELIVERY_MODES.map(({ id }) => id))),
    maxBitrate: allowedBitrate(field('maxBitrate', number)),
    captureAudio: field('captureAudio', flag),
  };
}

const allowedBitrate = (bitrate: number): number =>
  Math.round(Math.min(MAX_BITRATE, Math.max(MIN_BITRATE, bitrate)) / BITRATE_STEP) * BITRATE_STEP;

/** Converts bits per second to a text such as "5" or "1.25". */
export const megabits = (bitrate: number): string => String(Math.round(bitrate / 10_000) / 100);

/** For a notice. Not translated. */
export function describeScreenShareQuality(quality: ScreenShareQuality): string {
  const { width, height } = resolutionOf(quality);
  const codec = SCREEN_SHARE_CODECS.find(({ id }) => id === quality.codec)?.label;
  const delivery = quality.delivery === 'full' ? 'full quality' : 'adaptive';
  const sound = quality.captureAudio ? '' : ', no audio';
  const size = `${width}×${height} at ${quality.frameRate} FPS`;
  return `${size}, ${megabits(quality.maxBitrate)} Mbps, ${codec}, ${delivery}${sound}`;
}
