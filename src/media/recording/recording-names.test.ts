import { expect, test } from 'vitest';
import { expandRecordingName, uniqueFileName } from './recording-names.ts';

const vars = { user: 'Alice', date: new Date(2026, 0, 31, 18, 5, 9), host: 'Host', channel: 'Lounge' };

test.each([
  ['  ', {}, true, ['Host', '2026-01-31 18-05-09', 'Alice']],
  ['%date', {}, true, ['2026-01-31 - Alice']],
  ['%date', {}, false, ['2026-01-31']],
  ['a//b\\../.%channel./%nobody %user', {}, true, ['a', 'b', 'Lounge', '%nobody Alice']],
  ['/ . /', { user: '..' }, false, ['user']],
  ['%host/%user', { host: ' .. ', user: 'A/B: "%date"' }, true, ['OSTREL', 'A_B_ _%date_']],
  ['%user', { user: '😀'.repeat(130) }, true, ['😀'.repeat(120)]],
] as const)('expandRecordingName expands the template "%s" with %o', (template, changes, perUser, segments) => {
  expect(expandRecordingName(template, { ...vars, ...changes }, { perUser })).toEqual(segments);
});

test('uniqueFileName treats names that differ only in case as equal', () => {
  expect(uniqueFileName('Alice', 'flac', ['bob.flac'])).toBe('Alice.flac');
  expect(uniqueFileName('Alice', 'flac', ['alice.FLAC', 'Alice (2).flac'])).toBe('Alice (3).flac');
});
