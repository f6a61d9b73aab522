import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TypingLog } from './typing-log.ts';
import type { TypingSignal } from './typing-rules.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('TypingLog keeps the 64 users with the latest signals', () => {
  let typing: readonly TypingSignal[] = [];
  const log = new TypingLog((signals) => (typing = signals));
  for (let date = 0; date < 1_000; date++) {
    log.add({ pubkey: `stranger ${date}`, date });
    if (date % 50 === 0) log.add({ pubkey: 'ana', date });
  }
  expect(typing).toHaveLength(64);
  expect(typing.map(({ pubkey }) => pubkey)).toContain('ana');
  log.close();
});
