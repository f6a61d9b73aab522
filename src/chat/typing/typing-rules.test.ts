import { expect, test } from 'vitest';
import { activeTypers, hasSentSince, keepTypersIdentity, shouldSignalTyping } from './typing-rules.ts';

test.each([
  ['h', 'insertText', true],
  ['', 'insertText', false],
  ['/me', 'insertText', false],
  ['hell', 'deleteContentBackward', false],
])('typing %j by %s tells the others: %s', (text, inputType, signals) =>
  expect(shouldSignalTyping(text, inputType)).toBe(signals),
);

const ana = { pubkey: 'ana', date: 10_500 };
const bo = { pubkey: 'bo', date: 10_500 };

test.each([
  [10, ['bo']],
  [9, ['ana', 'bo']],
])('whoever has written something at %d s since they began has stopped typing', (created_at, typing) =>
  expect(activeTypers([ana, bo], [{ pubkey: 'ana', created_at }])).toEqual(typing),
);

test.each([
  ['just before the signal', 10_500, true],
  ['long before it', 12_000, false],
])('a message of one’s own, written %s, lets the next letter signal: %s', (_, signalMs, does) =>
  expect(
    hasSentSince(
      signalMs,
      [
        { pubkey: 'ana', created_at: 10 },
        { pubkey: 'bo', created_at: 30 },
      ],
      'ana',
    ),
  ).toBe(does),
);

test('an unchanged list of people stays the same', () => {
  const before = [ana, bo];
  expect(keepTypersIdentity(before, [{ ...ana }, { ...bo }])).toBe(before);
  const later = [ana, { ...bo, date: 11_000 }];
  expect(keepTypersIdentity(before, later)).toBe(later);
});
