import { expect, test } from 'vitest';
import { downsamplePeaks, preferredVoiceMime, voiceBitrateFor, voiceFileExtension } from './voice-recording.ts';

test.each([
  ['the loudest of each stretch', [1, 9, 2, 3, 8, 0], 2, [9, 8]],
  ['uneven stretches', [5, 1, 1, 4, 2], 2, [5, 4]],
  ['few levels as they are', [7, 3], 100, [7, 3]],
])('a waveform has %s', (_, levels, bars, peaks) => expect(downsamplePeaks(levels, bars)).toEqual(peaks));

test.each([
  [['audio/webm', 'audio/mp4'], 'audio/mp4', 64_000, '.m4a'],
  [['audio/webm', 'audio/webm;codecs=opus'], 'audio/webm;codecs=opus', 32_000, '.webm'],
  [[], 'audio/webm', 64_000, '.webm'],
])('a browser that records %j records %s', (supported: string[], mime, bitrate, extension) => {
  const chosen = preferredVoiceMime((each) => supported.includes(each));
  expect([chosen, voiceBitrateFor(chosen), voiceFileExtension(chosen)]).toEqual([mime, bitrate, extension]);
});
