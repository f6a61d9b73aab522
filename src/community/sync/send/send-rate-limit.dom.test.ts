import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { consumeSendToken, resetSendRateLimits, sendRateLimitNotice } from './send-rate-limit.ts';

const id = 'a'.repeat(64) as CommunityId;
const NOW = 1_700_000_000_000;
const burst = (nowMs: number) => Array.from({ length: 6 }, () => consumeSendToken(id, nowMs));

beforeEach(() => {
  // Storage and memory use different clocks, and no time may pass between reading them.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  localStorage.clear();
  resetSendRateLimits();
});
afterEach(() => void vi.useRealTimers());

test('each burst locks sending for longer, and an hour without bursts resets the limit', () => {
  expect(burst(NOW)).toEqual([0, 0, 0, 0, 0, 15_000]);
  // Another attempt doesn't make the wait longer.
  expect([consumeSendToken(id, NOW + 5_000), sendRateLimitNotice(id, NOW + 14_500)]).toEqual([
    10_000,
    "You're sending messages too quickly. Try again in 1 second.",
  ]);
  expect(burst(NOW + 15_000).at(-1)).toBe(60_000);
  expect(burst(NOW + 3_600_000).at(-1)).toBe(15_000);
});

test('a lockout survives a reload, and never lasts longer than an hour', () => {
  burst(NOW);
  resetSendRateLimits();
  expect(consumeSendToken(id, NOW + 1_000)).toBe(14_000);

  localStorage.setItem('tavrine2:send-limit', JSON.stringify({ [id]: { tier: 9, lockedUntil: NOW * 9 }, x: null }));
  dispatchEvent(Object.assign(new Event('storage'), { key: 'tavrine2:send-limit' }));
  expect(sendRateLimitNotice(id, NOW + 1_000)).toContain('in 1 hour.');
});
