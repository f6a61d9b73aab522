import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { base32Encode } from '#src/core/base32.ts';
import { RealtimeReadyGate, type RealtimeState } from './ready-gate.ts';
import { decodeNodeAddress, decodeRealtimeFrame, encodeNodeAddress, encodeRealtimeFrame } from './realtime-frame.ts';
import { provideRealtimeNode, type RealtimeNode } from './realtime-node.ts';
import { RealtimeChannel } from './realtime-channel.ts';

const key = new Uint8Array(32).fill(0xab);
const topic = base32Encode(new Uint8Array(32).fill(1));

test('a realtime frame carries its payload, sequence number and sender', () => {
  const frame = encodeRealtimeFrame(Uint8Array.of(7), 258, key);
  expect([...frame.subarray(0, 5)]).toEqual([7, 2, 1, 0, 0]);
  expect(decodeRealtimeFrame(frame)).toEqual({ payload: Uint8Array.of(7), seq: 258, sender: 'ab'.repeat(32) });
  expect(decodeRealtimeFrame(frame.subarray(1))?.payload).toHaveLength(0);
  expect(decodeRealtimeFrame(frame.subarray(2))).toBeUndefined();
  expect(() => encodeRealtimeFrame(frame, 1, key.subarray(1))).toThrow('32 bytes');
});

test.each([
  ['JSON', encodeNodeAddress('{"node":"ä"}'), '{"node":"ä"}'],
  ['text that is not JSON', encodeNodeAddress('node'), undefined],
  ['invalid UTF-8', base32Encode(Uint8Array.of(0x22, 0xff, 0x22)), undefined],
  ['invalid Base32', '{}', undefined],
])('decodeNodeAddress with %s', (_, address, json) => expect(decodeNodeAddress(address)).toBe(json));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  provideRealtimeNode(undefined);
});

test.each<[string, Partial<RealtimeState>[], number]>([
  ['without realtime support', [{ disabled: true }], 0],
  ['alone', [{ peersLoaded: true }, { joined: true }], 0],
  ['when the connection has failed', [{ peers: 1, peersLoaded: true }, { failed: true }], 0],
  [
    'half a second after a peer has connected',
    [{ peers: 1, peersLoaded: true, joined: true }, { neighbor: true }],
    500,
  ],
  ['after 12 s if no peer answers', [{ peers: 1, peersLoaded: true, joined: true }], 12_000],
  ['after 12 s if the peers are not loaded', [{ joined: true }], 12_000],
])('RealtimeReadyGate lets an app start %s', async (_, changes, afterMs) => {
  const gate = new RealtimeReadyGate();
  let isReady = false;
  void gate.whenReady().then(() => (isReady = true));
  for (const change of changes) gate.set(change);
  await vi.advanceTimersByTimeAsync(Math.max(0, afterMs - 1));
  expect(isReady).toBe(afterMs === 0);
  await vi.advanceTimersByTimeAsync(1);
  expect(isReady).toBe(true);
});

/** Records the calls to it. */
function scriptedNode(changes: Partial<RealtimeNode> = {}) {
  const added: string[] = [];
  const calls: string[] = [];
  const node: RealtimeNode = {
    publicKeyHex: () => 'ab'.repeat(32),
    nodeAddrJson: () => '{}',
    join: async () => void calls.push('join'),
    addPeer: async (_, address) => void added.push(address),
    send: async () => {},
    leave: () => void calls.push('leave'),
    ...changes,
  };
  provideRealtimeNode(async () => node);
  return { added, calls };
}

test('a topic left while joining stays joined if it was joined again in the meantime', async () => {
  const joins: (() => void)[] = [];
  const { calls } = scriptedNode({ join: () => new Promise((resolve) => joins.push(resolve)) });
  const channel = new RealtimeChannel(4);
  const announced: unknown[] = [];
  const announce = (address?: string) => void announced.push(address);
  channel.join(topic, announce)();
  const release = channel.join(topic, announce);
  await vi.advanceTimersByTimeAsync(0);
  for (const join of joins) join();
  await vi.advanceTimersByTimeAsync(0);
  expect([calls, announced]).toEqual([[], [encodeNodeAddress('{}')]]);
  release();
  expect([calls, announced]).toEqual([['leave'], [encodeNodeAddress('{}'), undefined]]);
});

test('RealtimeChannel adds a limited number of peers at a time, and retries only failed ones', async () => {
  const refused = new Set(['"2"']);
  const answers: (() => void)[] = [];
  const asked: string[] = [];
  scriptedNode({
    addPeer: (_, address) =>
      new Promise((resolve, reject) => {
        asked.push(address);
        answers.push(refused.delete(address) ? () => reject(new Error('away')) : resolve);
      }),
  });
  const channel = new RealtimeChannel(2);
  const peers = ['"1"', '"2"', '"3"'].map(encodeNodeAddress);
  channel.meet(['no address', ...peers]);
  channel.join(topic, () => {});
  await vi.advanceTimersByTimeAsync(0);
  expect(asked).toEqual(['"1"', '"2"']);
  for (const answer of answers.splice(0)) answer();
  await vi.advanceTimersByTimeAsync(0);
  channel.meet(peers);
  expect(asked).toEqual(['"1"', '"2"', '"2"', '"3"']);
});

test('an unavailable node is requested again, and apps start without waiting for it', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  let opened = 0;
  provideRealtimeNode(async () => {
    opened++;
    throw new Error('not there');
  });
  const channel = new RealtimeChannel(4);
  const release = channel.join(topic, () => {});
  channel.send(Uint8Array.of(1));
  await vi.advanceTimersByTimeAsync(0);
  expect(channel.gate.isOpen).toBe(true);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(opened).toBe(2);
  release();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(opened).toBe(2);
});
