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

test('a hum is no voice, but a voice may become as quiet as that', () => {
  expect(listen(times(20, 0.015))).not.toContain(true);
  expect(listen([0.03, ...times(20, 0.015)])).not.toContain(false);
});

test('a pause between words lasts 300 ms, and muting ends it at once', () => {
  expect(listen([0.03, ...times(8, 0)])).toEqual([...times(7, 1).map(Boolean), false, false]);
  expect(listen(times(3, 0.03), 1)).toEqual([true, false, false]);
});

test('the loudest comes first, and equals keep their order', () => {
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
