import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { PartRestorer } from './part-restorer.ts';
import { noteLoss, noteReturn, type RestoreNote } from './restore-times.ts';
import type { OwedRumor, RestoreContext, RestorePart } from './types.ts';

const MINUTE_MS = 60_000;
const DAY_MS = 86_400_000;

test('an event that is deleted repeatedly is restored at growing intervals of at most a day', () => {
  let note: RestoreNote | undefined;
  let nowMs = 1_000 * DAY_MS;
  const waits = Array.from({ length: 14 }, () => {
    note = noteLoss(note, nowMs, 1);
    const waitMs = note.dueMs! - nowMs;
    nowMs = note.dueMs!;
    expect(noteLoss(note, nowMs - 1, 0)).toBe(note);
    note = noteReturn(note, nowMs);
    return waitMs / MINUTE_MS;
  });
  expect(waits).toEqual([1, 2, 4, 8, 16, 32, 64, 128, 256, 512, 1_024, 1_440, 1_440, 1_440]);
  expect(noteLoss(note, nowMs + 8 * DAY_MS, 0).losses).toBe(1);
});

beforeEach(() => vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] }));
afterEach(() => vi.useRealTimers());

test('a device restores at most 20 events a minute', async () => {
  const sentMs: number[] = [];
  const owed = Array.from({ length: 50 }, (_, index): OwedRumor => ({
    rumorId: String(index) as EventId,
    streamKey: { pk: 'stream' as Pubkey, convKey: new Uint8Array() },
    createdAt: 0,
    wrap: async () => ({}) as NostrEvent,
  }));
  const part: RestorePart = {
    listOwed: async () => ({ owed, hasMore: false }),
    findMissing: async (_, asked) => asked,
  };
  const context = {
    community: { relays: ['wss://relay.example'] },
    pool: { relay: () => ({ event: async () => void sentMs.push(Date.now()) }) },
    signal: new AbortController().signal,
  } as unknown as RestoreContext;
  const restorers = [new PartRestorer('messages', part), new PartRestorer('entries', part)];
  for (let minute = 0; minute < 6; minute++) {
    const running = Promise.all(restorers.map((restorer) => restorer.run(context)));
    await vi.advanceTimersByTimeAsync(5 * MINUTE_MS);
    await running;
  }
  expect(sentMs.length).toBeGreaterThan(60);
  for (const [index, ms] of sentMs.entries()) {
    expect((sentMs[index + 20] ?? Infinity) - ms).toBeGreaterThanOrEqual(MINUTE_MS);
  }
});
