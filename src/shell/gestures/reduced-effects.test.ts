import { expect, test } from 'vitest';
import { mayBeAnimatedImage, planReducedEffects } from './reduced-effects.ts';

const ALL = { motion: true, media: true, blur: true, flair: true };
const NONE = { motion: false, media: false, blur: false, flair: false };

test.each([
  ['nothing is set', false, {}, { enabled: false, ...NONE }],
  ['the system prefers reduced motion', true, {}, { enabled: true, ...ALL }],
  ['the setting is on', false, { 'ostrel:reduce-effects': '1' }, { enabled: true, ...ALL }],
  [
    'the setting is on except for one effect',
    false,
    { 'ostrel:reduce-effects': '1', 'ostrel:reduce-blur': '0' },
    { blur: false, flair: true },
  ],
  [
    'the system prefers reduced motion and single effects are excluded',
    true,
    { 'ostrel:reduce-motion': '0', 'ostrel:still-media': '0' },
    { motion: true, media: false },
  ],
  ['the setting is off and one effect is excluded', false, { 'ostrel:reduce-motion': '0' }, NONE],
])('planReducedEffects if %s', (_, system, stored: Record<string, string>, reduced) => {
  expect(planReducedEffects(system, (key) => stored[key] ?? null)).toMatchObject(reduced);
});

test.each([
  ['https://a.example/x.gif', true],
  ['https://a.example/x', true],
  ['https://a.example/x.JPG?size=2#a', false],
  ['https://a.example/x.svg', false],
  ['', false],
])('mayBeAnimatedImage for %s: %s', (url, expected) => expect(mayBeAnimatedImage(url)).toBe(expected));
