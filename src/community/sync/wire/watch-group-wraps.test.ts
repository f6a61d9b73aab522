import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { steadyMs } from '#src/core/clock.ts';
import { EPHEMERAL_STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { closeConnections, Person } from '#src/dm/person.fixture.ts';
import { ChannelFixture } from '../channel.fixture.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { hurryGroupWraps, watchGroupWraps } from './watch-group-wraps.ts';

let relay: TestRelay;
beforeAll(async () => {
  relay = await startTestRelay();
});
afterAll(async () => {
  await closeConnections();
  await relay.close();
});

let heard: string[];
beforeEach(() => {
  heard = [];
});

const requests = () => relay.received.filter(([type]) => type === 'REQ');
const hear = ({ content }: { readonly content: string }) => heard.push(content);
const say = async (channel: ChannelFixture, content: string) =>
  relay.add(channel.wrap(await channel.seal(content), { kind: EPHEMERAL_STREAM_WRAP_KIND }));

test('watchGroupWraps sends a new request after the relay has closed the old one', async () => {
  const channel = new ChannelFixture();
  const { nostr } = new Person().context();
  const release = watchGroupWraps(nostr, relay.url, channel.stream().group, hear);
  hurryGroupWraps(nostr, relay.url);
  await expect.poll(() => requests().length).toBe(1);
  await say(channel, 'one');
  await expect.poll(() => heard).toEqual(['one']);

  relay.sendRaw(JSON.stringify(['CLOSED', requests()[0]![1], 'error: restarting']));
  await expect.poll(() => requests().length, { timeout: 5_000 }).toBe(2);
  await say(channel, 'two');
  await expect.poll(() => heard).toEqual(['one', 'two']);
  release();
});

test('no signal is lost while another stream is added', async () => {
  const [channel, another] = [new ChannelFixture(), new ChannelFixture()];
  const { nostr } = new Person().context();
  const before = requests().length;
  const releases = [watchGroupWraps(nostr, relay.url, channel.stream().group, hear)];
  hurryGroupWraps(nostr, relay.url);
  await expect.poll(() => requests().length).toBe(before + 1);
  let answer = () => {};
  relay.script({ holdRequests: () => new Promise<void>((resolve) => (answer = resolve)) });
  releases.push(watchGroupWraps(nostr, relay.url, another.stream().group, hear));
  await expect.poll(() => requests().length).toBe(before + 2);
  await say(channel, 'meanwhile');
  await expect.poll(() => heard).toEqual(['meanwhile']);

  answer();
  await expect.poll(() => relay.received.at(-1)?.[0]).toBe('CLOSE');
  await say(another, 'there');
  await expect.poll(() => heard).toEqual(['meanwhile', 'there']);
  for (const release of releases) release();
  relay.script();
});

test('signals arrive in order, and invalid ones among them are ignored', async () => {
  const channel = new ChannelFixture();
  const { nostr } = new Person().context();
  const before = requests().length;
  onTestFinished(watchGroupWraps(nostr, relay.url, channel.stream().group, hear));
  hurryGroupWraps(nostr, relay.url);
  await expect.poll(() => requests().length).toBe(before + 1);
  const texts = Array.from({ length: 300 }, (_, at) => `${at}`);
  for (const text of texts) {
    const seal = await channel.seal(text);
    const junk = { ...seal, sig: 'ab'.repeat(64) };
    relay.add(...[junk, seal].map((each) => channel.wrap(each, { kind: EPHEMERAL_STREAM_WRAP_KIND })));
  }
  await expect.poll(() => heard.length, { timeout: 20_000 }).toBe(300);
  expect(heard).toEqual(texts);
});

test('a new page with many other requests starts listening within seconds', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true, toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const channel = new ChannelFixture();
  const { nostr } = new Person().context();
  const read = (kind: number) => nostr.relay(relay.url).query([{ kinds: [kind], limit: 1 }]);
  for (let kind = 0; kind < 12; kind++) await read(kind);
  onTestFinished(watchGroupWraps(nostr, relay.url, channel.stream().group, hear));
  const startMs = steadyMs();
  await expect
    .poll(() => requests().some(([, , filter]) => JSON.stringify(filter).includes(channel.stream().group.pk)))
    .toBe(true);
  expect(steadyMs() - startMs).toBeLessThan(10_000);
});
