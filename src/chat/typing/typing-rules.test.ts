import { expect, test } from 'vitest';
import { activeTypers, hasSentSince, keepTypersIdentity, shouldSignalTyping } from './typing-rules.ts';

test.each([
  ['h', 'insertText', true],
  ['', 'insertText', false],
  ['/me', 'insertText', false],
  ['hell', 'deleteContentBackward', false],
])('shouldSignalTyping(%j, %s) returns %s', (text, inputType, signals) =>
  expect(shouldSignalTyping(text, inputType)).toBe(signals),
);

const ana = { pubkey: 'ana', date: 10_500 };
const bo = { pubkey: 'bo', date: 10_500 };

test.each([
  [10, ['bo']],
  [9, ['ana', 'bo']],
])('activeTypers drops a user only if their message came after the signal: %d s', (created_at, typing) =>
  expect(activeTypers([ana, bo], [{ pubkey: 'ana', created_at }])).toEqual(typing),
);

test.each([
  ['just before the signal', 10_500, true],
  ['long before the signal', 12_000, false],
])('hasSentSince for a message sent %s returns %s', (_, signalMs, does) =>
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

test('keepTypersIdentity returns the same array if no signal has changed', () => {
  const before = [ana, bo];
  expect(keepTypersIdentity(before, [{ ...ana }, { ...bo }])).toBe(before);
  const later = [ana, { ...bo, date: 11_000 }];
  expect(keepTypersIdentity(before, later)).toBe(later);
});
