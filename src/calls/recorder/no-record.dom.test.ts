import { afterEach, expect, test, vi } from 'vitest';
import { readNoRecord, setNoRecord } from './no-record.ts';

afterEach(() => void vi.restoreAllMocks());

test('the wish not to be recorded holds on a full device too', () => {
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('', 'QuotaExceededError');
  });
  setNoRecord(true);
  expect(readNoRecord()).toBe(true);
  setNoRecord(false);
  expect(readNoRecord()).toBe(false);
});
