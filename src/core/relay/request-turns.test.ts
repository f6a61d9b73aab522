import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { NostrFilter } from '../contracts/events.ts';
import type { RequestTurn } from '../contracts/relay.ts';
import { RequestTurns, type TurnRequest } from './request-turns.ts';

interface TestRequest extends TurnRequest {
  isLive: boolean;
}

/** By message to the relay, the requested kinds. */
let asked: number[][];
let closed: string[];
let silent: TestRequest[];
let turns: RequestTurns<TestRequest>;
/** How long the relay takes to answer the request with this subscription id. */
let answerMs: (name: string) => number;

beforeEach(() => {
  vi.useFakeTimers();
  [asked, closed, silent] = [[], [], []];
  answerMs = () => 20;
  turns = new RequestTurns<TestRequest>({
    send([type, name, ...filters]) {
      if (type === 'CLOSE') {
        closed.push(name as string);
        return;
      }
      asked.push((filters as NostrFilter[]).flatMap(({ kinds }) => kinds ?? []));
      const delayMs = answerMs(name as string);
      if (delayMs === Infinity) return;
      setTimeout(() => {
        turns.heard();
        turns.answered(name as string);
      }, delayMs);
    },
    onSent: () => {},
    onSilent: (request) => silent.push(request),
  });
});
afterEach(() => {
  turns.reset();
  vi.useRealTimers();
});

const ask = (kind: number, turn?: RequestTurn, more: Partial<TestRequest> = {}): TestRequest => {
  const request = { filters: [{ kinds: [kind] }], turn, isLive: false, ...more };
  turns.add(request);
  return request;
};
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test('concurrent requests share messages, and the most urgent ones are sent first', async () => {
  ask(1);
  ask(2);
  ask(3, 'later');
  ask(4, 'later', { isLasting: true });
  ask(5, 'first');
  await pass(0);
  expect(asked).toEqual([
    [5, 3],
    [1, 2],
  ]);
  await pass(1_500);
  expect(asked.at(-1)).toEqual([4]);
});

test('a shared subscription is closed on the relay once all its requests are removed', async () => {
  const requests = [ask(1), ask(2)];
  await pass(0);
  turns.remove(requests[0]!);
  expect(closed).toEqual([]);
  turns.remove(requests[1]!);
  expect(closed).toEqual(['1']);
});

test('background requests use at most ten messages a minute, and do not delay others', async () => {
  ask(0, 'first');
  const timer = setInterval(() => ask(asked.length + 1, 'later'), 400);
  await pass(30_000);
  const count = asked.length;
  ask(999);
  await pass(50);
  expect(asked.slice(count)).toEqual([[999]]);
  await pass(30_000);
  clearInterval(timer);
  expect(asked.length).toBeLessThanOrEqual(10 + 1);
});

describe('a relay that got more requests than many relays allow', () => {
  const askMuch = async () => {
    for (let kind = 0; kind < 12; kind++) {
      ask(kind);
      await pass(100);
    }
  };

  test('gets further requests immediately if it answers as fast as before', async () => {
    await askMuch();
    for (const turn of [undefined, 'bulk'] as const) {
      ask(100, turn);
      ask(101, turn);
      await pass(0);
      expect(asked.at(-1)).toEqual([100, 101]);
    }
  });

  test('gets further requests immediately if it is only busy with a long answer', async () => {
    answerMs = (name) => (name === '11' ? 6_000 : 20);
    const flood = setInterval(() => turns.heard(), 100);
    await askMuch();
    await pass(7_000);
    clearInterval(flood);
    const count = asked.length;
    for (let kind = 100; kind < 105; kind++) {
      ask(kind);
      await pass(100);
    }
    expect(asked.length - count).toBe(5);
  });

  test.each([10, 11])('gets about one message every six seconds if it allows bursts of %d', async (size) => {
    let dueMs = performance.now();
    answerMs = () => {
      dueMs = Math.max(dueMs, performance.now()) + 6_000;
      const stallMs = Math.max(0, dueMs - performance.now() - size * 6_000);
      longestStallMs = Math.max(longestStallMs, stallMs);
      return stallMs + 20;
    };
    let longestStallMs = 0;
    await askMuch();
    await pass(12_000);
    const count = asked.length;
    longestStallMs = 0;
    for (let second = 0; second < 60; second++) {
      ask(100 + second);
      if (second % 7 === 0) ask(200 + second, 'later');
      await pass(1_000);
    }
    expect(longestStallMs).toBeLessThan(2_000);
    const messages = asked.slice(count);
    expect(messages.length).toBeGreaterThanOrEqual(9);
    expect(messages.length).toBeLessThanOrEqual(12);
    expect(messages.flat().length).toBeGreaterThan(50);
  });
});

test('requests that were refused in a shared message are sent once more, each alone', async () => {
  const requests = [ask(1), ask(2)];
  await pass(0);
  const refused = turns.closed('1');
  expect(refused.map((request) => turns.askAlone(request))).toEqual([true, true]);
  await pass(0);
  expect(asked.slice(1)).toEqual([[1], [2]]);
  expect(turns.askAlone(requests[0]!)).toBe(false);
});

test('an unanswered live request is reported after 15 s, then after twice as long each time', async () => {
  answerMs = () => Infinity;
  const request = ask(1, undefined, { isLive: true });
  for (const ms of [15_000, 30_000, 60_000]) {
    silent = [];
    await pass(ms - 100);
    expect(silent).toEqual([]);
    await pass(200);
    expect(silent).toEqual([request]);
    turns.add(request);
  }
});
