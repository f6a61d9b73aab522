import { expect, test } from 'vitest';
import { hear, loudestFirst, SILENT, type Voice } from './hear-voices.ts';

/** One sample every 50 ms. */
function listen(loudness: readonly number[], mutedFrom = Infinity): boolean[] {
  let voice: Voice = SILENT;
  return loudness.map((each, at) => {
    voice = hear(voice, { loudness: each, isMuted: at >= mutedFrom, nowMs: 10_000 + at * 50 });
    return voice.isOn;
  });
}
const times = (count: number, loudness: number): number[] => Array.from({ length: count }, () => loudness);

test('a constant hum is not detected as a voice, but a voice may become as quiet as the hum', () => {
  expect(listen(times(20, 0.015))).not.toContain(true);
  expect(listen([0.03, ...times(20, 0.015)])).not.toContain(false);
});

test('a voice ends after a pause of 300 ms, or immediately when muted', () => {
  expect(listen([0.03, ...times(8, 0)])).toEqual([...times(7, 1).map(Boolean), false, false]);
  expect(listen(times(3, 0.03), 1)).toEqual([true, false, false]);
});

test('loudestFirst sorts voices by level, and keeps the order of equal ones', () => {
  const voice = (level: number): Voice => ({ isOn: level > 0, lastLoudMs: 0, level });
  const voices = new Map(
    [
      ['ana', 0.1],
      ['ben', 0.3],
      ['cy', 0.1],
      ['dot', 0],
    ].map(([name, level]) => [name as string, voice(level as number)]),
  );
  expect(loudestFirst(voices)).toEqual(['ben', 'ana', 'cy']);
});
