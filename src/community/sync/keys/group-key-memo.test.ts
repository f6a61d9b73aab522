import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { restoreGroupKeyMemo, stopGroupKeyMemo } from './group-key-memo.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';

const secret = new Uint8Array(32).fill(1);
const derive = (epoch: number) => deriveChannelStreamKey(secret, secret, epoch);

function deviceWith(saved: unknown) {
  const device = {
    saved,
    get: async () => device.saved,
    set: async (_: string, value: unknown) => void (device.saved = value),
  };
  return device;
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  stopGroupKeyMemo();
  vi.useRealTimers();
});

test('new keys are saved after 3 seconds, or immediately when the page closes', async () => {
  const [device, page] = [deviceWith(undefined), new EventTarget()];
  await restoreGroupKeyMemo(device, page);
  const first = derive(1);
  vi.advanceTimersByTime(2_900);
  derive(2);
  expect(device.saved).toBeUndefined();
  vi.advanceTimersByTime(100);
  expect(device.saved).toMatchObject([{ pk: first.pk }, {}]);

  derive(3);
  page.dispatchEvent(new Event('pagehide'));
  expect(device.saved).toHaveLength(3);
});

test('saved keys are not derived again on the next visit', async () => {
  const [device, page] = [deviceWith(undefined), new EventTarget()];
  await restoreGroupKeyMemo(device, page);
  const { pk } = derive(1);
  page.dispatchEvent(new Event('pagehide'));
  stopGroupKeyMemo();

  const saved = device.saved;
  await restoreGroupKeyMemo(device, page);
  expect(derive(1).pk).toBe(pk);
  vi.runAllTimers();
  expect(device.saved).toBe(saved);
});

test('no keys are saved or restored after a logout', async () => {
  const [device, page] = [deviceWith('damaged'), new EventTarget()];
  const restored = restoreGroupKeyMemo(device, page);
  derive(1);
  stopGroupKeyMemo();
  await restored;
  vi.runAllTimers();
  page.dispatchEvent(new Event('pagehide'));
  expect(device.saved).toBe('damaged');
});
