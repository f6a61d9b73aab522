import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { nowSeconds, steadyMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { EPHEMERAL_STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { closeConnections, Person } from '#src/dm/person.fixture.ts';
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
const addressOf = (stream: Uint8Array) => getPublicKey(stream) as Pubkey;
const hear = ({ content }: { readonly content: string }) => heard.push(content);
const say = (stream: Uint8Array, content: string) =>
  relay.add(finalizeEvent({ kind: EPHEMERAL_STREAM_WRAP_KIND, content, tags: [], created_at: nowSeconds() }, stream));

test('a relay that ends the request is asked again a moment later', async () => {
  const stream = generateSecretKey();
  const { nostr } = new Person().context();
  const release = watchGroupWraps(nostr, relay.url, addressOf(stream), hear);
  hurryGroupWraps(nostr, relay.url);
  await expect.poll(() => requests().length).toBe(1);
  say(stream, 'one');
  await expect.poll(() => heard).toEqual(['one']);

  relay.sendRaw(JSON.stringify(['CLOSED', requests()[0]![1], 'error: restarting']));
  await expect.poll(() => requests().length, { timeout: 5_000 }).toBe(2);
  say(stream, 'two');
  await expect.poll(() => heard).toEqual(['one', 'two']);
  release();
});

test('nothing is lost while somebody begins to watch another stream', async () => {
  const [stream, another] = [generateSecretKey(), generateSecretKey()];
  const { nostr } = new Person().context();
  const before = requests().length;
  const releases = [watchGroupWraps(nostr, relay.url, addressOf(stream), hear)];
  hurryGroupWraps(nostr, relay.url);
  await expect.poll(() => requests().length).toBe(before + 1);
  let answer = () => {};
  relay.script({ holdRequests: () => new Promise<void>((resolve) => (answer = resolve)) });
  releases.push(watchGroupWraps(nostr, relay.url, addressOf(another), hear));
  await expect.poll(() => requests().length).toBe(before + 2);
  say(stream, 'meanwhile');
  await expect.poll(() => heard).toEqual(['meanwhile']);

  answer();
  await expect.poll(() => relay.received.at(-1)?.[0]).toBe('CLOSE');
  say(another, 'there');
  await expect.poll(() => heard).toEqual(['meanwhile', 'there']);
  for (const release of releases) release();
  relay.script();
});

test('a page that has just opened and requests much else listens within seconds', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true, toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const stream = generateSecretKey();
  const { nostr } = new Person().context();
  const read = (kind: number) => nostr.relay(relay.url).query([{ kinds: [kind], limit: 1 }]);
  for (let kind = 0; kind < 12; kind++) await read(kind);
  onTestFinished(watchGroupWraps(nostr, relay.url, addressOf(stream), hear));
  const startMs = steadyMs();
  await expect
    .poll(() => requests().some(([, , filter]) => JSON.stringify(filter).includes(addressOf(stream))))
    .toBe(true);
  expect(steadyMs() - startMs).toBeLessThan(10_000);
});
