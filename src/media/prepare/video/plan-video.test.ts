import { expect, test } from 'vitest';
import { planVideo, targetVideoBitrate, targetVideoSize, type VideoProbe } from './plan-video.ts';

const MB = 1_000_000;
const small: VideoProbe = {
  bytes: 9 * MB,
  duration: 60,
  width: 1280,
  height: 720,
  codec: 'avc',
  mime: 'video/mp4',
  canEncode: true,
  isFastStart: true,
  hasTags: false,
};
const hd = { action: 'transcode', width: 1280, height: 720, bitrate: 2 * MB };

test.each<[string, Partial<VideoProbe>, object]>([
  ['that is small and needs no changes', {}, { action: 'passthrough' }],
  ['with its index at the end', { isFastStart: false }, { action: 'remux' }],
  ['with metadata tags', { hasTags: true }, { action: 'remux' }],
  [
    'too large to be rewritten in memory',
    { hasTags: true, bytes: 120 * MB, duration: 3_600 },
    { action: 'passthrough' },
  ],
  ['with a resolution above 720p', { width: 1920, height: 1080 }, hd],
  [
    'in portrait format with another codec',
    { width: 1080, height: 1920, codec: 'hevc' },
    { ...hd, width: 720, height: 1280 },
  ],
  ['with a high bitrate', { duration: 10 }, hd],
  ['of unknown length', { duration: 0 }, hd],
  ['that this device can’t encode', { width: 1920, canEncode: false }, { action: 'passthrough' }],
  ['of more than 500 MB', { bytes: 600 * MB }, { action: 'passthrough' }],
  ['without a video track', { width: 0 }, { action: 'passthrough' }],
])('planVideo for a video %s', (_, probe, plan) => expect(planVideo({ ...small, ...probe })).toEqual(plan));

test.each([
  [4_000, 3_000, 960, 720, 1_500_000],
  [640, 480, 640, 480, 666_667],
  [320, 240, 320, 240, 400_000],
  [2_000, 10, 1280, 16, 400_000],
])(
  'the target size of a video of %i x %i is %i x %i at %i bits per second',
  (width, height, newWidth, newHeight, bitrate) => {
    const size = targetVideoSize({ width, height });
    expect([size.width, size.height, targetVideoBitrate(size)]).toEqual([newWidth, newHeight, bitrate]);
  },
);
