import { expect, test } from 'vitest';
import { visibleName } from './visible-name.ts';

test.each([
  ['a zero-width space', 'A\u200bna', 'Ana'],
  ['a soft hyphen and a filler', 'A\u00adna\u3164', 'Ana'],
  ['text direction controls', '\u202eAna\u2066', 'Ana'],
  ['joiners between letters that never join', 'A\u200dn\u200ca\u200d', 'Ana'],
  ['a variation selector without an emoji', 'Ana\ufe0f', 'Ana'],
  ['flag letters without a flag', 'Ana\u{e0067}\u{e007f}', 'Ana'],
  ['a repeated non-joiner', 'می\u200c\u200cخواهم', 'می\u200cخواهم'],
  ['a non-joiner after a letter that never joins the next one', 'کار\u200cها', 'کارها'],
  ['a non-joiner at the end', 'می\u200c', 'می'],
  ['all characters of an invisible name', ' \u200b\u2800\u115f', ''],
])('visibleName removes %s', (_, name, visible) => expect(visibleName(name)).toBe(visible));

test('visibleName cuts a name of a million characters to less than 500', () => {
  expect(visibleName(`Ana${'\u200b'.repeat(1_000_000)}${'a'.repeat(1_000_000)}`)).toBe('Ana');
  expect(visibleName('a'.repeat(1_000_000)).length).toBeLessThan(500);
});

test.each([
  ['a family emoji', '👩‍👩‍👧'],
  ['a burning heart emoji', '❤️‍🔥'],
  ['an emoji with skin tone and profession', '👩🏽‍🚀'],
  ['a keycap emoji', '1️⃣'],
  ['the flag of Wales', '🏴󠁧󠁢󠁷󠁬󠁳󠁿'],
  ['Persian', 'می\u200cخواهم'],
  ['Malayalam with a joiner at the end', 'അവന്\u200d'],
  ['Sinhala', 'ශ්\u200dරී'],
])('visibleName keeps %s unchanged', (_, name) => expect(visibleName(name)).toBe(name));
