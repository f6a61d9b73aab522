import { afterEach, expect, test, vi } from 'vitest';
import { readNoRecord, setNoRecord } from './no-record.ts';

afterEach(() => void vi.restoreAllMocks());

test('setNoRecord takes effect even if the storage is full', () => {
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('', 'QuotaExceededError');
  });
  setNoRecord(true);
  expect(readNoRecord()).toBe(true);
  setNoRecord(false);
  expect(readNoRecord()).toBe(false);
});
