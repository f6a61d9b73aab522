import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { noteSearch } from './former-guestbooks.ts';
import { heldAuthors, holdBack, isHeld, isLookupLong, subscribeHeldAuthors } from './held-authors.ts';

const id = 'ab'.repeat(32) as CommunityId;
const [ann, left] = ['11'.repeat(32), '22'.repeat(32)] as [Pubkey, Pubkey];
const areHeld = () => [ann, left].map((author) => isHeld(heldAuthors(id), author));

beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(async () => {
    await runExitResets();
    vi.useRealTimers();
  });
});

test('an author is held back for 20 seconds, and only once', async () => {
  const onRelease = vi.fn<() => void>();
  onTestFinished(subscribeHeldAuthors(onRelease));
  holdBack(id, ann, true);
  await vi.advanceTimersByTimeAsync(12_000);
  holdBack(id, left, true);
  expect(areHeld()).toEqual([true, true]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(areHeld()).toEqual([false, true]);
  expect(onRelease).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(12_000);
  holdBack(id, ann, true);
  expect(areHeld()).toEqual([false, false]);
  expect(onRelease).toHaveBeenCalledTimes(2);
});

test('no author is held back if the member lists cannot be read', () => {
  holdBack(id, ann, false);
  holdBack(id, left, true);
  expect(areHeld()).toEqual([false, true]);
  noteSearch(id, false);
  expect(areHeld()).toEqual([false, false]);
});

test('isLookupLong is true after 20 seconds until the lookup ends', async () => {
  holdBack(id, ann, true);
  const isLong = () => isLookupLong(heldAuthors(id), ann);
  expect(isLong()).toBe(false);
  await vi.advanceTimersByTimeAsync(21_000);
  expect(isLong()).toBe(true);
  noteSearch(id, false);
  expect(isLong()).toBe(false);
});
