// Decides whether a video can be sent as it is, needs a new order of its parts, or has to become smaller.

const SHORT_SIDE_PX = 720;
const LONG_SIDE_PX = 1280;
/** Encoders work in blocks of this size. */
const BLOCK_PX = 16;
const MAX_BITRATE = 2_000_000;
const MIN_BITRATE = 400_000;
export const AUDIO_BITRATE = 128_000;
/** A video may exceed the target bitrate by this factor. */
const TOLERANCE = 1.2;
const MAX_BYTES = 500 * 2 ** 20;
/** The new file is created in memory. */
const MAX_REMUX_BYTES = 100 * 2 ** 20;
const CONTAINERS: readonly string[] = ['video/mp4', 'video/quicktime', 'video/x-m4v'];

export interface VideoProbe {
  readonly bytes: number;
  /** In seconds; 0 if unknown. */
  readonly duration: number;
  /** As displayed, which includes the rotation. */
  readonly width: number;
  readonly height: number;
  /** "avc" for H.264. */
  readonly codec: string | null;
  readonly mime: string;
  readonly canEncode: boolean;
  /** Whether its index comes first, so that it can play while it loads. */
  readonly isFastStart: boolean;
  readonly hasTags: boolean;
}

export interface VideoSize {
  readonly width: number;
  readonly height: number;
}

export type VideoPlan =
  | { readonly action: 'passthrough' }
  | { readonly action: 'remux' }
  | ({ readonly action: 'transcode'; readonly bitrate: number } & VideoSize);

export function planVideo(probe: VideoProbe): VideoPlan {
  if (!(probe.width > 0 && probe.height > 0) || probe.bytes > MAX_BYTES) return { action: 'passthrough' };
  const size = targetVideoSize(probe);
  const bitrate = targetVideoBitrate(size);
  if (isSmallAvc(probe, bitrate)) {
    const isReady = probe.isFastStart && !probe.hasTags;
    return { action: isReady || probe.bytes > MAX_REMUX_BYTES ? 'passthrough' : 'remux' };
  }
  return probe.canEncode ? { action: 'transcode', ...size, bitrate } : { action: 'passthrough' };
}

export function targetVideoSize({ width, height }: VideoSize): VideoSize {
  const scale = Math.min(SHORT_SIDE_PX / Math.min(width, height), LONG_SIDE_PX / Math.max(width, height), 1);
  const fit = (side: number) => Math.max(BLOCK_PX, Math.round((side * scale) / BLOCK_PX) * BLOCK_PX);
  return { width: fit(width), height: fit(height) };
}

export const targetVideoBitrate = ({ width, height }: VideoSize): number =>
  Math.round(Math.min(MAX_BITRATE, Math.max(MIN_BITRATE, (MAX_BITRATE * width * height) / (1280 * 720))));

function isSmallAvc({ bytes, codec, duration, height, mime, width }: VideoProbe, bitrate: number): boolean {
  return (
    codec === 'avc' &&
    CONTAINERS.includes(mime.toLowerCase()) &&
    Math.min(width, height) <= SHORT_SIDE_PX &&
    Math.max(width, height) <= LONG_SIDE_PX &&
    duration > 0 &&
    (bytes * 8) / duration <= (bitrate + AUDIO_BITRATE) * TOLERANCE
  );
}
