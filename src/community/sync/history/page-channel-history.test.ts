import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { ChannelFixture } from '../channel.fixture.ts';
import { type HistoryOptions, pageChannelHistory } from './page-channel-history.ts';
import type { HistoryChannel } from './types.ts';

const NOW = Math.floor(Date.now() / 1000);
const general = new ChannelFixture();

let relays: [TestRelay, TestRelay];
let pool: RoutedRelayPool;

beforeEach(async () => {
  relays = [await startTestRelay(), await startTestRelay()];
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  const message = await general.seal('hello');
  const wraps = Array.from({ length: 120 }, (_, index) => general.wrap(message, { at: NOW - index }));
  for (const relay of relays) relay.add(...wraps);
});
afterEach(async () => {
  await pool.close();
  await Promise.all(relays.map((relay) => relay.close()));
});

const read = (options?: HistoryOptions, channel: HistoryChannel = general.channel()) => {
  const urls = relays.map(({ url }) => url);
  return pageChannelHistory(pool, urls, channel, new AbortController().signal, options);
};

test('a slow relay is read after the other relays are finished', async () => {
  const [, slow] = relays;
  let answer = () => {};
  const isAnswering = new Promise<void>((resolve) => (answer = resolve));
  slow.script({ holdRequests: () => isAnswering });
  slow.clear();
  slow.add(general.wrap(await general.seal('only here'), { at: NOW - 500 }));
  expect(await read({ maxPages: 2 })).toMatchObject({ count: 100, coveredDownTo: NOW - 99, reachedBottom: false });
  // The other relay returns three pages.
  const more = (page: number) => {
    if (page === 3) answer();
    return true;
  };
  expect(await read({ more })).toMatchObject({ count: 121, oldest: NOW - 500, exhausted: true, lostRelays: [] });
});

test('a relay that is down is reported, and the others are read to the first message', async () => {
  relays[0].script({ down: true });
  const lostRelays = [relays[0].url];
  expect(await read()).toMatchObject({
    count: 120,
    coveredDownTo: NOW - 119,
    exhausted: true,
    failed: false,
    lostRelays,
  });
  relays[1].script({ closeRequests: 'error: overloaded' });
  expect(await read()).toMatchObject({ count: 0, coveredDownTo: undefined, exhausted: false, failed: true });
});

test('on a slow network, a request sent before the relay asked for a login is repeated', async () => {
  for (const relay of relays) relay.script({ login: 'streams', delayMs: 300 });
  expect(await read({ maxPages: 1 })).toMatchObject({ count: 100, lostRelays: [] });
});

test('a relay that refuses the login and keeps asking for one is not asked again', async () => {
  const [relay] = relays;
  relays[1].script({ down: true });
  let requests = 0;
  relay.script({
    login: 'streams',
    refuseLogins: 'restricted: no',
    holdRequests: () => {
      requests++;
      relay.sendRaw(JSON.stringify(['AUTH', `challenge ${requests}`]));
      return undefined;
    },
  });
  await read({ maxPages: 1 });
  expect(requests).toBeLessThan(4);
});

test('a forged wrap that shortens a page does not end the history', async () => {
  for (const relay of relays) {
    const [genuine] = relay.events.slice(70);
    relay.add({ ...genuine!, id: genuine!.id.replace(/^./, (digit) => (digit === 'f' ? '0' : 'f')) });
  }
  expect(await read()).toMatchObject({ oldest: NOW - 119, exhausted: true });
});

test('pageChannelHistory passes on each page and reports its progress', async () => {
  const pages: number[] = [];
  const covered: number[] = [];
  const result = await read({
    until: NOW - 10,
    since: NOW - 109,
    more: (page) => page < 2,
    onPage: (wraps) => pages.push(new Set(wraps.map(({ id }) => id)).size),
    onProgress: (down) => covered.push(down),
  });
  expect(pages).toEqual([50, 50]);
  expect(covered).toEqual([NOW - 59]);
  expect(result).toMatchObject({ events: [], oldest: NOW - 109, newest: NOW - 10, reachedBottom: true });
});

describe('after a change of keys', () => {
  const retiredAt = NOW - 1_000;
  const channel = { streams: [general.stream(1n), { ...general.stream(0n), retiredAt }] };
  /** One message per second. */
  const write = async (count: number, newest: number, epoch: bigint) => {
    const message = await general.seal('hello', { epoch });
    const wraps = Array.from({ length: count }, (_, index) => general.wrap(message, { at: newest - index, epoch }));
    relays[0].add(...wraps);
    return wraps.map(({ id }) => id);
  };
  beforeEach(() => {
    for (const relay of relays) relay.clear();
  });

  test('a flood under the former key delays no messages, and is read later', async () => {
    const junk = await write(900, NOW, 0n);
    const messages = [...(await write(60, NOW - 900, 1n)), ...(await write(30, retiredAt, 0n))];
    const { coveredDownTo, events } = await read({ maxPages: 3 }, channel);
    const ids = new Set(events.map(({ id }) => id));
    expect(messages.filter((id) => !ids.has(id))).toEqual([]);
    expect(junk.findIndex((id) => !ids.has(id))).toBe(NOW - coveredDownTo! + 1);
    expect(await read({}, channel)).toMatchObject({ count: 990, exhausted: true });
  });

  test('older messages wait for newer ones, even if the former key has a higher epoch', async () => {
    // The channel was private before, and had keys of its own.
    const publicised = { streams: [general.stream(0n), general.stream(3n)] };
    await Promise.all([write(200, NOW, 0n), write(600, NOW - 1_000, 3n)]);
    expect(await read({ maxPages: 3 }, publicised)).toMatchObject({ count: 150, oldest: NOW - 149 });
    const requests = relays[0].received.filter(([type]) => type === 'REQ');
    const filters = requests.flatMap(([, , ...all]) => all as NostrFilter[]);
    // Otherwise, each page would bring hundreds of older messages again.
    expect(filters.filter(({ limit, since }) => since === undefined && limit !== 50)).toEqual([]);
  });

  test.each([
    ['a moment ago', 3],
    ['long ago', 70],
  ])('messages under both keys are read in order if the keys were changed %s', async (_, count) => {
    // Some were written under the former key by members who didn't have the new one yet, or were sent again.
    await Promise.all([
      write(count, NOW, 1n),
      write(3, NOW - 60, 0n),
      write(120, retiredAt, 0n),
      write(1, NOW - 1_050, 1n),
    ]);
    const pages: number[][] = [];
    const onPage = (wraps: readonly NostrEvent[]) => pages.push(wraps.map(({ created_at }) => created_at));
    expect(await read({ onPage }, channel)).toMatchObject({ count: count + 124, exhausted: true });
    expect(pages[0]!.length).toBeGreaterThanOrEqual(50);
    for (const [index, page] of pages.slice(1).entries()) {
      expect(Math.max(...page)).toBeLessThan(Math.min(...pages[index]!));
    }
    const requests = relays[0].received.filter(([type]) => type === 'REQ');
    expect(requests.length).toBeLessThanOrEqual(2 * Math.ceil((count + 124) / 50) + 1);
  });
});
