import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { nowSeconds, resetClockOffset, setClockOffset } from '../clock.ts';
import { readFolded } from '../store/fold-cache.ts';
import { ReadPositions } from './read-positions.ts';
import { watchRelayClock } from './relay-clock.ts';

const HOUR_MS = 3_600_000;
const answer = { relays: ['wss://one.example'], askedMs: 0, isStored: true };
const openPositions = () => new ReadPositions<number>({ nameOf: (scope) => `test:${scope}`, newestOf: (secs) => secs });

test.each([
  ['keeps a position from a clock that was a little ahead', 300, true],
  ['ignores a position from a clock that was far ahead, also when its time has come', 3_600, false],
])('ReadPositions %s', async (_, aheadSecs, isKept) => {
  onTestFinished(resetClockOffset);
  const positions = openPositions();
  const position = nowSeconds() + aheadSecs;
  await positions.advance('scope', answer, () => position);
  for (const laterMs of [0, 2 * HOUR_MS]) {
    setClockOffset(laterMs);
    expect(await positions.load('scope')).toBe(isKept ? position : undefined);
  }
});

test('ReadPositions removes a position as soon as the clock turns out to have been far ahead', async () => {
  onTestFinished(resetClockOffset);
  setClockOffset(HOUR_MS);
  await openPositions().advance('ahead', answer, nowSeconds);
  setClockOffset(0);
  await expect.poll(() => readFolded('test:ahead')).toBeUndefined();
});

test('ReadPositions keeps a position that is only ahead of a clock that has still to be corrected', async () => {
  const positions = openPositions();
  const position = nowSeconds();
  await positions.advance('now', answer, () => position);
  const realNow = Date.now;
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => realNow() - HOUR_MS);
  vi.stubGlobal('location', { origin: 'https://ostrel.example' });
  vi.stubGlobal('fetch', async () => new Response('', { headers: { date: new Date(realNow()).toUTCString() } }));
  const stop = watchRelayClock();
  onTestFinished(() => {
    stop();
    clock.mockRestore();
    vi.unstubAllGlobals();
    resetClockOffset();
  });
  expect(await positions.load('now')).toBe(position);
});

test('ReadPositions keeps a position that is ahead of the clock as long as the device is offline', async () => {
  onTestFinished(() => void vi.unstubAllGlobals());
  const position = nowSeconds() + 3_600;
  await openPositions().advance('offline', answer, () => position);
  for (const [onLine, expected] of [
    [false, position],
    [true, undefined],
  ]) {
    vi.stubGlobal('navigator', { onLine });
    expect(await openPositions().load('offline')).toBe(expected);
  }
});
