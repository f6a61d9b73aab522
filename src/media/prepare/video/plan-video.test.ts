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
  ['small and in order', {}, { action: 'passthrough' }],
  ['with its index at the end', { isFastStart: false }, { action: 'remux' }],
  ['with notes of its maker', { hasTags: true }, { action: 'remux' }],
  ['too long for the memory', { hasTags: true, bytes: 120 * MB, duration: 3_600 }, { action: 'passthrough' }],
  ['larger than screens', { width: 1920, height: 1080 }, hd],
  ['upright and of another kind', { width: 1080, height: 1920, codec: 'hevc' }, { ...hd, width: 720, height: 1280 }],
  ['of many bits', { duration: 10 }, hd],
  ['of unknown length', { duration: 0 }, hd],
  ['that nothing here can make smaller', { width: 1920, canEncode: false }, { action: 'passthrough' }],
  ['of more than 500 MB', { bytes: 600 * MB }, { action: 'passthrough' }],
  ['without a picture', { width: 0 }, { action: 'passthrough' }],
])('a video %s', (_, probe, plan) => expect(planVideo({ ...small, ...probe })).toEqual(plan));

test.each([
  [4_000, 3_000, 960, 720, 1_500_000],
  [640, 480, 640, 480, 666_667],
  [320, 240, 320, 240, 400_000],
  [2_000, 10, 1280, 16, 400_000],
])('%i x %i becomes %i x %i at %i bits', (width, height, newWidth, newHeight, bitrate) => {
  const size = targetVideoSize({ width, height });
  expect([size.width, size.height, targetVideoBitrate(size)]).toEqual([newWidth, newHeight, bitrate]);
});
