import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WebxdcApi } from './webxdc-api.ts';
import { createWebxdcCalls } from './webxdc-calls.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function open(appId: string) {
  const sendUpdate = vi.fn<WebxdcApi['sendUpdate']>();
  const sendData = vi.fn<(bytes: Uint8Array) => void>();
  const joinRealtimeChannel = () => ({ send: sendData, setListener: () => {}, leave: () => {} });
  const api = { sendUpdate, joinRealtimeChannel, sendUpdateMaxSize: 32_768 } as Partial<WebxdcApi> as WebxdcApi;
  const calls = createWebxdcCalls(appId);
  const run = (method: string, params: Record<string, unknown>) => calls.run(api, method, params, () => {});
  return { run, sendData, sendUpdate, send: (update: unknown) => run('webxdc.sendUpdate', { update }) };
}

test('oversized updates and nested realtime data are rejected before they are processed', () => {
  const { run, send, sendData, sendUpdate } = open('endless');
  const payload = Array.from({ length: 30_000 }).fill({ s: 'x'.repeat(1e6) });
  expect(() => send({ payload })).toThrow('too long');
  expect(() => send(JSON.stringify({ payload: 'x'.repeat(70_000) }))).toThrow('too long');
  send('{"payload":[1]}');
  expect(sendUpdate.mock.calls).toEqual([[{ payload: [1] }]]);

  let nested: unknown = 1;
  for (let depth = 0; depth < 12; depth++) nested = Array.from({ length: 10 }).fill(nested);
  const { channelId } = run('webxdc.joinRealtimeChannel', {}) as { channelId: string };
  expect(() => run('webxdc.realtimeChannel.send', { channelId, data: nested })).toThrow('Uint8Array');
  run('webxdc.realtimeChannel.send', { channelId, data: Uint8Array.of(7) });
  expect(sendData.mock.calls).toEqual([[Uint8Array.of(7)]]);
});

test('after the first hundred updates, one per second is sent, also if the app is restarted', () => {
  const sendAll = (count: number) => {
    const { send, sendUpdate } = open('quick');
    try {
      for (let at = 0; at < count; at++) send('{}');
    } catch {
      // The remaining updates are rejected.
    }
    return sendUpdate.mock.calls.length;
  };
  expect(sendAll(100)).toBe(100);
  expect(sendAll(100)).toBeLessThan(20);
  vi.advanceTimersByTime(5_000);
  expect(sendAll(100)).toBe(5);
});
