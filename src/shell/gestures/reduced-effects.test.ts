import { expect, test } from 'vitest';
import { mayBeAnimatedImage, planReducedEffects } from './reduced-effects.ts';

const ALL = { motion: true, media: true, blur: true, flair: true };
const NONE = { motion: false, media: false, blur: false, flair: false };

test.each([
  ['nothing is chosen', false, {}, { enabled: false, ...NONE }],
  ['the system asks for calm', true, {}, { enabled: true, ...ALL }],
  ['the switch is on', false, { 'ostrel:reduce-effects': '1' }, { enabled: true, ...ALL }],
  [
    'a part is left out',
    false,
    { 'ostrel:reduce-effects': '1', 'ostrel:reduce-blur': '0' },
    { blur: false, flair: true },
  ],
  [
    'only the system counts for motion',
    true,
    { 'ostrel:reduce-motion': '0', 'ostrel:still-media': '0' },
    { motion: true, media: false },
  ],
  ['a part is left out of nothing', false, { 'ostrel:reduce-motion': '0' }, NONE],
])('when %s', (_, system, stored: Record<string, string>, reduced) => {
  expect(planReducedEffects(system, (key) => stored[key] ?? null)).toMatchObject(reduced);
});

test.each([
  ['https://a.example/x.gif', true],
  ['https://a.example/x', true],
  ['https://a.example/x.JPG?size=2#a', false],
  ['https://a.example/x.svg', false],
  ['', false],
])('%s may move: %s', (url, expected) => expect(mayBeAnimatedImage(url)).toBe(expected));
