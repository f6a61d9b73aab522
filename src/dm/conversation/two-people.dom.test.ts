import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { nowSeconds, sleep } from '#src/core/clock.ts';
import { loadPageParts, startAs } from '#src/core/names/start-as.fixture.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { Person } from '../person.fixture.ts';
import type { DmDevice } from './dm-device.fixture.tsx';

const ana = new Person();
const bo = new Person();
let relay: TestRelay;
const closing: (() => void)[] = [];

beforeEach(async () => {
  relay = await openScreenRelay();
});
afterEach(() => {
  for (const close of closing.splice(0)) close();
  vi.useRealTimers();
});

async function startDevice(name: string, person: Person, peer: Person): Promise<DmDevice> {
  startAs(name);
  const { openDmDevice } = await import('./dm-device.fixture.tsx');
  await loadPageParts();
  const device = openDmDevice({ person, relays: [relay.url], conversation: joinPeerKey([peer.pubkey]) });
  closing.push(device.close);
  await vi.waitFor(() => expect(device.screen).toMatchObject({ isLoading: false, canSend: true }));
  return device;
}

const textsOf = ({ screen }: DmDevice) => screen.messages.map(({ content }) => content);
const latestOf = ({ screen }: DmDevice) => screen.list.conversations.map(({ latest }) => latest.content);
const find = ({ screen }: DmDevice, text: string) => screen.messages.find(({ content }) => content === text)!;
const SOON = { interval: 20 };

test('two users send, edit and delete messages, and a new device loads the same conversation', async () => {
  const hers = await startDevice('ana', ana, bo);
  const his = await startDevice('bo', bo, ana);
  await hers.screen.send('  Ahoy ');
  await vi.waitFor(() => expect(textsOf(his)).toEqual(['Ahoy']), SOON);
  await his.screen.send('Hello');
  await his.screen.send('Oops');
  await vi.waitFor(() => expect(textsOf(hers)).toEqual(['Ahoy', 'Hello', 'Oops']), SOON);
  expect(hers.screen.sendStatusFor(find(hers, 'Ahoy').rumorId)).toBeUndefined();

  await his.screen.react(find(his, 'Ahoy').rumorId, 14, '⚓');
  await vi.waitFor(() => expect(hers.screen.reactionsByTarget.size).toBe(1), SOON);
  await his.screen.deleteMessage(find(his, 'Oops').rumorId, 14);
  await hers.screen.editMessage(find(hers, 'Ahoy').rumorId, 'Ahoy there');
  await his.screen.react(find(his, 'Hello').rumorId, 14, ':wave:', 'https://emoji.example/wave.png');
  await his.screen.setTimer(3_600);
  await vi.waitFor(() => expect(textsOf(his)).toEqual(['Ahoy there', 'Hello']), SOON);
  expect(his.screen.reactionsByTarget.get(find(his, 'Ahoy there').rumorId)).toHaveLength(1);
  await vi.waitFor(
    () => expect(hers.screen).toMatchObject({ timer: 3_600, timerChanges: [{ author: bo.pubkey }] }),
    SOON,
  );
  await expect(hers.screen.editMessage(find(hers, 'Hello').rumorId, 'x')).rejects.toThrow('Only your own');

  // The message must not disappear while it moves from the outbox to the store.
  const since = his.drawn.findIndex((texts) => texts.includes('Hello'));
  expect(his.drawn.slice(since).filter((texts) => !texts.includes('Hello'))).toEqual([]);

  const tablet = await startDevice('tablet', ana, bo);
  await vi.waitFor(() => expect(textsOf(tablet)).toEqual(['Ahoy there', 'Hello']), SOON);
  await vi.waitFor(() => expect(latestOf(tablet)).toEqual(['Hello']), SOON);
  const [reaction] = tablet.screen.reactionsByTarget.get(find(tablet, 'Hello').rumorId) ?? [];
  expect(reaction?.tags.at(-1)).toEqual(['emoji', 'wave', 'https://emoji.example/wave.png']);
});

test('a list that is opened for the first time keeps loading until the user allows decryption', async () => {
  relay.add(await ana.dm(bo, ana.rumor([bo], { content: 'Ahoy' })));
  startAs('visitor');
  const { openListDevice } = await import('./dm-device.fixture.tsx');
  const { setDecryptConsent } = await import('#src/accounts/login/decrypt-consent.ts');
  const his = openListDevice({ person: bo, relays: [relay.url], isKeyOutside: true });
  closing.push(his.close);
  await vi.waitFor(() => expect(his.screen).toMatchObject({ isLoading: false, conversations: [] }), SOON);
  his.screen.viewList();
  await vi.waitFor(() => expect(his.screen.isLoading).toBe(true), SOON);
  setDecryptConsent('allowed');
  await vi.waitFor(() => expect(his.screen.isLoading).toBe(false), SOON);
  expect(his.screen.conversations).toMatchObject([{ latest: { content: 'Ahoy' } }]);
});

test('a timer that was set by a fast clock can be turned off', async () => {
  const hers = await startDevice('mate', ana, bo);
  const change = { kind: 1740, content: '', tags: [['timer', '60']], createdAt: nowSeconds() + 1_800 };
  relay.add(await bo.dm(ana, bo.rumor([ana], change)));
  await vi.waitFor(() => expect(hers.screen.timer).toBe(60), SOON);
  await hers.screen.setTimer(0);
  await vi.waitFor(() => expect(hers.screen.timer).toBe(0), SOON);
});

test('loadOlder gets old messages from the relays, and expired messages disappear', async () => {
  const now = nowSeconds();
  const old = Array.from({ length: 40 }, (_, at) => ({ content: `${at}`, createdAt: now - 900_000 + at }));
  relay.add(...(await Promise.all(old.map((fields) => ana.dm(bo, ana.rumor([bo], fields), fields.createdAt)))));
  const his = await startDevice('sailor', bo, ana);
  // A relay that was unreachable is queried once it is back.
  const { noteRelayClosed, noteRelayOpened } = await import('#src/core/relay/relay-cooldown.ts');
  for (let times = 0; times < 4; times++) noteRelayClosed(relay.url);
  await his.screen.loadOlder();
  await vi.waitFor(() => expect(his.screen.hasMore).toBe(false), SOON);
  noteRelayOpened(relay.url);
  await vi.waitFor(() => expect(his.screen.hasMore).toBe(true), SOON);
  while (his.screen.hasMore) await his.screen.loadOlder();
  expect(textsOf(his)).toEqual(old.map(({ content }) => content));
  const tags = [['expiration', `${nowSeconds() + 2}`]];
  relay.add(await ana.dm(bo, ana.rumor([bo], { content: 'psst', tags })));
  await vi.waitFor(() => expect(textsOf(his)).toHaveLength(41), SOON);
  await vi.waitFor(() => expect(latestOf(his)).toEqual(['psst']), SOON);
  await vi.waitFor(() => expect(textsOf(his)).toHaveLength(40), SOON);
  await vi.waitFor(() => expect(latestOf(his)).toEqual(['39']), SOON);
});

test('relays that only the other person names are queried when a message is sent, not when the conversation is opened', async () => {
  const named = await startTestRelay();
  onTestFinished(() => named.close());
  vi.stubGlobal('ENV', { LOCAL_HOSTS: new URL(named.url).host });
  const publish = ({ signer }: Person, kind: number, tags: string[][]) =>
    signer.signEvent({ kind, tags, content: '', created_at: 1_000 });
  relay.add(await publish(ana, 3, [['p', bo.pubkey]]), await publish(bo, 10_002, [['r', named.url]]));
  named.add(await publish(bo, 10_050, [['relay', named.url]]));

  const hers = await startDevice('reader', ana, bo);
  const isAboutInbox = (frame: readonly unknown[]) => frame[0] === 'REQ' && JSON.stringify(frame).includes(bo.pubkey);
  await vi.waitFor(() => expect(relay.received.some(isAboutInbox)).toBe(true), SOON);
  await sleep(500);
  expect(named.received).toEqual([]);
  await hers.screen.send('Ahoy');
  await vi.waitFor(() => expect(named.events.map(({ kind }) => kind)).toContain(1_059), SOON);
});
