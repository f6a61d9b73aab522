import { expect, test } from 'vitest';
import { downsamplePeaks, preferredVoiceMime, voiceBitrateFor, voiceFileExtension } from './voice-recording.ts';

test.each([
  ['the peak of each section', [1, 9, 2, 3, 8, 0], 2, [9, 8]],
  ['the peaks of sections of unequal length', [5, 1, 1, 4, 2], 2, [5, 4]],
  ['a few levels unchanged', [7, 3], 100, [7, 3]],
])('downsamplePeaks returns %s', (_, levels, bars, peaks) => expect(downsamplePeaks(levels, bars)).toEqual(peaks));

test.each([
  [['audio/webm', 'audio/mp4'], 'audio/mp4', 64_000, '.m4a'],
  [['audio/webm', 'audio/webm;codecs=opus'], 'audio/webm;codecs=opus', 32_000, '.webm'],
  [[], 'audio/webm', 64_000, '.webm'],
])(
  'in a browser that can record %j, voice messages are recorded as %s',
  (supported: string[], mime, bitrate, extension) => {
    const chosen = preferredVoiceMime((each) => supported.includes(each));
    expect([chosen, voiceBitrateFor(chosen), voiceFileExtension(chosen)]).toEqual([mime, bitrate, extension]);
  },
);
