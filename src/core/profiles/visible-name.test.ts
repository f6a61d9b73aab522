import { expect, test } from 'vitest';
import { visibleName } from './visible-name.ts';

test.each([
  ['a space without width', 'A\u200bna', 'Ana'],
  ['a soft hyphen and a filler', 'A\u00adna\u3164', 'Ana'],
  ['what turns letters around', '\u202eAna\u2066', 'Ana'],
  ['joiners that join nothing', 'A\u200dn\u200ca\u200d', 'Ana'],
  ['a style for no emoji', 'Ana\ufe0f', 'Ana'],
  ['letters of a flag without a flag', 'Ana\u{e0067}\u{e007f}', 'Ana'],
  ['a second joiner', 'می\u200c\u200cخواهم', 'می\u200cخواهم'],
  ['one behind a letter that ends the join anyway', 'کار\u200cها', 'کارها'],
  ['one at the end', 'می\u200c', 'می'],
  ['nothing but such characters', ' \u200b\u2800\u115f', ''],
])('a name loses %s', (_, name, visible) => expect(visibleName(name)).toBe(visible));

test('a name as long as a book is cut, since it stands at each message', () => {
  expect(visibleName(`Ana${'\u200b'.repeat(1_000_000)}${'a'.repeat(1_000_000)}`)).toBe('Ana');
  expect(visibleName('a'.repeat(1_000_000)).length).toBeLessThan(500);
});

test.each([
  ['a family', '👩‍👩‍👧'],
  ['a heart on fire', '❤️‍🔥'],
  ['a skin tone with a profession', '👩🏽‍🚀'],
  ['a keycap', '1️⃣'],
  ['the flag of Wales', '🏴󠁧󠁢󠁷󠁬󠁳󠁿'],
  ['Persian', 'می\u200cخواهم'],
  ['Malayalam with a joiner at the end', 'അവന്\u200d'],
  ['Sinhala', 'ශ්\u200dරී'],
])('%s stays whole', (_, name) => expect(visibleName(name)).toBe(name));
