import { expect, test } from 'vitest';
import { renderQuietResolve, SAMPLE_RATE } from './quiet-resolve.ts';
import { arrangeVoices, type VoiceName } from './score.ts';

const BAR_SECS = (6 * 60) / 115 / 2;

const voices = arrangeVoices();

test.each<[VoiceName, number, number[]]>([
  ['lead', 0, [84, 80, 79, 77, 79]],
  ['lead', 31, [88, 84, 79]],
  ['lead2', 7, []],
  ['lead2', 8, [72, 68, 67, 65, 67]],
  ['lead2', 31, [76, 72, 91]],
  ['arp', 0, [53, 56, 60, 65, 68, 72]],
  ['arp', 16, [49, 56, 61, 65, 68, 61]],
  ['bass', 3, []],
  ['bass', 4, [29, 39]],
  ['bass', 16, [37, 44, 44, 49]],
])('the voice %s plays the expected notes in bar %i', (voice, bar, midi) => {
  const notes = voices[voice].filter(({ start }) => Math.floor(start / 6) === bar);
  expect(notes.map((note) => note.midi)).toEqual(midi);
});

test('the lead voice has no gaps', () => {
  let end = 0;
  for (const { start, length } of voices.lead) {
    expect(start).toBe(end);
    end += length;
  }
  expect([end, voices.lead.length]).toEqual([192, 101]);
});

test('renderQuietResolve returns the expected length, peak and notes', () => {
  const samples = renderQuietResolve();
  expect(samples).toHaveLength(2_208_835);
  expect(samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0)).toBeCloseTo(0.77, 6);

  /** The amplitude of a frequency in the first four steps of a bar. */
  const loudness = (hertz: number, bar: number): number => {
    const from = Math.round(bar * BAR_SECS * SAMPLE_RATE);
    const heard = samples.subarray(from, from + Math.round((BAR_SECS * SAMPLE_RATE * 4) / 6));
    const turn = (2 * Math.PI * hertz) / SAMPLE_RATE;
    let [real, imaginary] = [0, 0];
    heard.forEach((sample, at) => {
      real += sample * Math.cos(turn * at);
      imaginary += sample * Math.sin(turn * at);
    });
    return (2 * Math.hypot(real, imaginary)) / heard.length;
  };
  const F1 = 43.65;
  expect(loudness(F1, 0)).toBeLessThan(0.01);
  expect(loudness(F1, 4)).toBeGreaterThan(0.1);
  const C6 = 1_046.5;
  expect(loudness(C6, 0)).toBeGreaterThan(5 * loudness(C6 * 2 ** (1 / 12), 0));
});
