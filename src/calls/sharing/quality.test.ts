import { expect, test } from 'vitest';
import { fitCodecToAvailable } from './codecs.ts';
import { preferredH264Codecs } from './h264-preference.ts';
import { screenSharePublishOptions } from './publish-options.ts';
import { DEFAULT_SCREEN_SHARE_QUALITY, describeScreenShareQuality, sanitizeScreenShareQuality } from './quality.ts';

const DEFAULTS = DEFAULT_SCREEN_SHARE_QUALITY;

test.each([
  ['a text instead of an object', 'vp9', DEFAULTS],
  [
    'unsupported values',
    { resolution: '8k', frameRate: 24, maxBitrate: 1_234_567 },
    { ...DEFAULTS, maxBitrate: 1_250_000 },
  ],
  [
    'a bitrate that is too low',
    { maxBitrate: 100, captureAudio: false },
    { ...DEFAULTS, maxBitrate: 250_000, captureAudio: false },
  ],
  [
    'a bitrate that is too high',
    { maxBitrate: 99_000_000, codec: 'av1' },
    { ...DEFAULTS, maxBitrate: 25_000_000, codec: 'av1' },
  ],
  ['a bitrate that is not a number', { maxBitrate: Number.NaN, frameRate: 60 }, { ...DEFAULTS, frameRate: 60 }],
])('sanitizeScreenShareQuality corrects %s', (_, stored, quality) =>
  expect(sanitizeScreenShareQuality(stored)).toEqual(quality),
);

test.each([
  [5_000_000, 1_250_000],
  [250_000, 150_000],
])('an adaptive share with %i bit/s has a half-size layer with %i bit/s', (maxBitrate, half) => {
  const quality = { ...DEFAULTS, delivery: 'adaptive', maxBitrate } as const;
  const { simulcast, screenShareSimulcastLayers } = screenSharePublishOptions(quality);
  expect(simulcast).toBe(true);
  expect(screenShareSimulcastLayers).toEqual([
    expect.objectContaining({
      width: 960,
      height: 540,
      encoding: { maxBitrate: half, maxFramerate: 30, priority: 'medium' },
    }),
  ]);
});

test('describeScreenShareQuality lists size, frame rate, bitrate, codec and delivery', () => {
  expect(describeScreenShareQuality(DEFAULTS)).toBe('1920×1080 at 30 FPS, 5 Mbps, VP8, full quality');
  const other = { ...DEFAULTS, delivery: 'adaptive', maxBitrate: 1_250_000, captureAudio: false } as const;
  expect(describeScreenShareQuality(other)).toBe('1920×1080 at 30 FPS, 1.25 Mbps, VP8, adaptive, no audio');
});

test('fitCodecToAvailable replaces an unavailable codec with the first available one', () => {
  const quality = { ...DEFAULTS, codec: 'av1' } as const;
  expect(fitCodecToAvailable(quality, new Set(['vp9', 'h264'])).codec).toBe('h264');
  expect(fitCodecToAvailable(quality, new Set(['av1'])).codec).toBe('av1');
  expect(fitCodecToAvailable(quality, new Set()).codec).toBe('vp8');
});

test('preferredH264Codecs prefers packetization mode 1, and adds only retransmission', () => {
  const codec = (mimeType: string, sdpFmtpLine?: string) => ({ mimeType, sdpFmtpLine, clockRate: 90_000 });
  const whole = codec('video/H264', 'packetization-mode=0');
  const split = codec('video/H264', 'level-asymmetry-allowed=1;packetization-mode=1');
  const rtx = codec('video/rtx');
  expect(preferredH264Codecs([codec('video/VP8'), rtx, whole, split])).toEqual([split, rtx]);
  expect(preferredH264Codecs([rtx, whole])).toEqual([whole, rtx]);
  expect(preferredH264Codecs([codec('video/VP8'), rtx])).toEqual([]);
});
