import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { nowSeconds } from '../clock.ts';
import { ReadPositions } from './read-positions.ts';

test.each([
  ['keeps a position from a clock that was a little ahead', 300, true],
  ['ignores a position from a clock that was far ahead', 3_600, false],
])('ReadPositions %s', async (_, aheadSecs, isKept) => {
  const positions = new ReadPositions<number>({ nameOf: (scope) => `test:${scope}`, newestOf: (secs) => secs });
  const position = nowSeconds() + aheadSecs;
  const answer = { relays: ['wss://one.example'], askedMs: 0, isStored: true };
  await positions.advance('scope', answer, () => position);
  expect(await positions.load('scope')).toBe(isKept ? position : undefined);
});
