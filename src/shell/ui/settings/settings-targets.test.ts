import { expect, test } from 'vitest';
import { resolveSettingsTarget } from './settings-targets.ts';

test.each([
  ['relays', { stack: ['relays'] }],
  ['uploads', { stack: ['relays'], anchor: 'uploads' }],
  ['muted-words', { stack: ['privacy', 'muted-words'] }],
  ['muted', { stack: ['privacy', 'blocked'], anchor: 'muted' }],
  ['', null],
  ['constructor', null],
])('resolveSettingsTarget for "%s"', (target, place) => expect(resolveSettingsTarget(target)).toEqual(place));
