import { expect, test, vi } from 'vitest';
import type { WebxdcApi } from './webxdc-api.ts';
import { createWebxdcCalls } from './webxdc-calls.ts';

test('an update of few bytes that means a text without end is refused before it is written', async () => {
  const sendUpdate = vi.fn<WebxdcApi['sendUpdate']>();
  const api = { sendUpdate, sendUpdateMaxSize: 32_768 } as Partial<WebxdcApi> as WebxdcApi;
  const calls = createWebxdcCalls();
  const send = (payload: unknown) => calls.run(api, 'webxdc.sendUpdate', { update: { payload } }, () => {});
  expect(() => send(Object.assign([], { length: 100_000_000 }))).toThrow('too long');
  expect(() => send('x'.repeat(70_000))).toThrow('too long');
  await send(Array.from({ length: 16_000 }, () => 0));
  expect(sendUpdate).toHaveBeenCalledOnce();
  calls.end();
});
