import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { loadPageParts, startAs } from '#src/core/names/start-as.fixture.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import type { TestRelay } from '../../../test/network/relay.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { Person } from '../person.fixture.ts';
import type { TalkDevice } from './talk-device.fixture.tsx';

let ana: Person;
let bo: Person;
let relay: TestRelay;
const devices: TalkDevice[] = [];
const SOON = { interval: 20, timeout: 5_000 };

beforeEach(async () => {
  [ana, bo] = [new Person(), new Person()];
  relay = await openScreenRelay();
});
afterEach(() => {
  for (const device of devices.splice(0)) device.close();
});

async function startDevice(
  name: string,
  person: Person,
  peer: Person,
  relays: Person['inbox'] = [relay.url],
): Promise<TalkDevice> {
  startAs(name);
  const { openTalkDevice } = await import('./talk-device.fixture.tsx');
  await loadPageParts();
  const device = openTalkDevice(person, peer, relays);
  devices.push(device);
  const isReady = { transport: { isLoading: false }, canDm17: relays.length > 0 };
  await vi.waitFor(() => expect(device.screen).toMatchObject(isReady), SOON);
  return device;
}

const textsOf = ({ screen }: TalkDevice) => screen.transport.messages.map(({ content }) => content);
const find = ({ screen }: TalkDevice, text: string) =>
  screen.transport.messages.find(({ content }) => content === text)!;
const legacyMessages = () => relay.events.filter(({ kind }) => kind === 4);

test('legacy and private messages share a conversation, each with the features of its kind', async () => {
  relay.add(await ana.legacyDm(bo, 'long ago', nowSeconds() - 1_000));
  const hers = await startDevice('ana', ana, bo);
  const his = await startDevice('bo', bo, ana);
  for (const device of [hers, his]) {
    await vi.waitFor(() => expect(textsOf(device)).toEqual(['long ago']), SOON);
    await device.screen.transport.loadOlder!(); // as a list does when it doesn't fill the page
  }

  his.screen.publishTyping();
  await vi.waitFor(() => expect(hers.screen.typers).toEqual([bo.pubkey]), SOON);
  await his.screen.send('find the needle', [
    ['p', 'c'.repeat(64)],
    ['h', 'dm'],
    ['e', find(his, 'long ago').id],
  ]);
  await vi.waitFor(() => expect(textsOf(hers)).toEqual(['long ago', 'find the needle']), SOON);
  expect(hers.screen.typers).toEqual([]);
  expect(find(hers, 'find the needle').tags).toEqual([
    ['p', ana.pubkey],
    ['e', find(his, 'long ago').id],
  ]);
  await vi.waitFor(() => expect(hers.screen.found).toBe('find the needle'), SOON);

  const { transport } = hers.screen;
  transport.reactionsFor!(find(hers, 'find the needle').id)!.react({ content: '+' });
  const pillsOf = ({ screen }: TalkDevice) =>
    screen.transport.reactionsFor!(find(his, 'find the needle').id)?.tallies.map(({ count, key }) => [key, count]);
  await vi.waitFor(() => expect(pillsOf(his)).toEqual([['👍', 1]]), SOON);
  await expect(transport.editMessage!(find(hers, 'long ago'), 'x')).rejects.toThrow('sent the old way');

  const { id } = find(his, 'find the needle');
  await hers.screen.send('found', [['e', id]]);
  await vi.waitFor(() => expect(his.screen.parents.get(id)?.content).toBe('find the needle'), SOON);

  his.screen.setPref('nip04');
  await vi.waitFor(() => expect(his.screen).toMatchObject({ canDm17: false, legacyPinned: true }), SOON);
  expect(his.screen.transport.editMessage).toBeUndefined();
  await his.screen.send('the old way', []);
  await vi.waitFor(() => expect(textsOf(hers).at(-1)).toBe('the old way'), SOON);
  await vi.waitFor(() => expect(his.screen.old.previews.get(ana.pubkey)).toBe('the old way'), SOON);
});

test('a refused legacy message survives a restart, and is sent once when it is retried', async () => {
  const his = await startDevice('bo', bo, ana);
  his.screen.setPref('nip04');
  await vi.waitFor(() => expect(his.screen.legacyPinned).toBe(true), SOON);
  relay.script({ refuseEvents: 'blocked: not today' });
  await his.screen.send('hello?', []);
  await vi.waitFor(() => expect(his.screen.transport.sendStatusFor!(find(his, 'hello?').id)).toBe('failed'), SOON);
  devices.pop()!.close();

  const again = await startDevice('bo', bo, ana);
  await vi.waitFor(() => expect(textsOf(again)).toEqual(['hello?']), SOON);
  relay.script();
  again.screen.transport.retry!(find(again, 'hello?'));
  await vi.waitFor(() => expect(legacyMessages()).toHaveLength(1), SOON);
  await vi.waitFor(() => expect(again.screen.transport.sendStatusFor!(find(again, 'hello?').id)).toBeUndefined(), SOON);
  expect(textsOf(again)).toEqual(['hello?']);
});

test('no legacy message is sent before the user allows it', async () => {
  const hers = await startDevice('ana', ana, bo, []);
  await expect(hers.screen.send('hello', [])).rejects.toThrow("can't receive private");
  expect(textsOf(hers)).toEqual([]);
  const file = 'https://media.example/a';
  const sealed = ['imeta', `url ${file}`, 'encryption-algorithm aes-gcm', `decryption-key ${'a'.repeat(64)}`];
  await expect(hers.screen.send(file, [sealed], { allowLegacy: true })).rejects.toThrow('Attach it again');
  const texts = ['hello', 'are you there?', 'it is me', 'Ana'];
  const { send } = hers.screen;
  await Promise.all(texts.map((text) => send(text, [], { allowLegacy: true })));
  await vi.waitFor(() => expect(textsOf(hers)).toEqual(texts), SOON);
});

test('a notice appears if a reaction can’t be sent or removed because the conversation has no relays', async () => {
  const before = await startDevice('ana', ana, bo);
  await before.screen.send('hello', []);
  await vi.waitFor(() => expect(textsOf(before)).toEqual(['hello']), SOON);
  const reactionsOn = ({ screen }: TalkDevice) => screen.transport.reactionsFor?.(find(before, 'hello').id);
  reactionsOn(before)!.react({ content: '+' });
  await vi.waitFor(() => expect(reactionsOn(before)!.tallies).toHaveLength(1), SOON);
  await vi.waitFor(() => expect(relay.events.filter(({ kind }) => kind === 1059)).toHaveLength(4), SOON);
  devices.pop()!.close();

  const hers = await startDevice('ana', ana, bo, []);
  const { presentToasts } = await import('#src/shell/ui/toasts/toast.ts');
  const titles: unknown[] = [];
  onTestFinished(presentToasts({ show: ({ title }) => void titles.push(title), dismiss: () => {} }));
  await vi.waitFor(() => expect(reactionsOn(hers)?.tallies).toHaveLength(1), SOON);
  const { react, tallies } = reactionsOn(hers)!;
  react({ content: '🎉' });
  react({ content: '+', mineEventId: tallies[0]!.mineEventId! });
  await vi.waitFor(
    () => expect(titles).toEqual(["Your reaction wasn't sent", "Your reaction couldn't be removed"]),
    SOON,
  );
});

test('only a conversation with a known user becomes unread, and no closed one', async () => {
  const hers = await startDevice('ana', ana, bo);
  expect(hers.screen.likelihood).toBe('unknown');
  relay.add(await bo.dm(ana, bo.rumor([ana], { content: 'hi, stranger' })));
  await vi.waitFor(() => expect(textsOf(hers)).toEqual(['hi, stranger']), SOON);
  expect(hers.screen.likelihood).toBe('likely');
  expect(hers.screen.hasUnread).toBe(false);
  await hers.screen.send('hi', []);
  relay.add(await bo.dm(ana, bo.rumor([ana], { content: 'friends?', createdAt: nowSeconds() + 2 })));
  await vi.waitFor(() => expect(hers.screen.hasUnread).toBe(true), SOON);
  hers.screen.closeConversation(joinPeerKey([bo.pubkey]), hers.screen.transport.messages.at(-1));
  await vi.waitFor(() => expect(hers.screen.hasUnread).toBe(false), SOON);
});
