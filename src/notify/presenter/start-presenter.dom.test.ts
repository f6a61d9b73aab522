import { QueryClient } from '@tanstack/react-query';
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import { DEFAULT_PUSH_PREFS } from '#src/core/config/app-config.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { isNotificationHandled, noteNotificationHandled } from '#src/core/store/push-state.ts';
import { announceAccountExit } from '#src/accounts/login/account-exit.ts';
import {
  dispatchNotifyCandidates,
  keepEarlyCandidates,
  type NotifyCandidate,
} from '#src/core/wire/notify-candidates.ts';
import { groupCandidate } from '#src/groups/following/group-candidates.ts';
import { REQUESTS_TAG } from './judge-candidate.ts';
import { PresenterMemory } from './presenter-memory.ts';
import { startPresenter, type PresenterHost } from './start-presenter.ts';

const [ME, ANA, BEN] = ['1', '2', '3'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey, Pubkey];
const START_MS = 1_800_000_000_000;

/** The notifications on screen, by tag. */
const shown = new Map<string, Recorded>();
/** How many were shown, including those that were replaced. */
let count = 0;
class Recorded {
  static permission = 'granted';
  readonly title: string;
  readonly options: NotificationOptions;
  onclick?: () => void;
  onclose?: () => void;
  readonly data: unknown;
  readonly tag: string;
  constructor(title: string, options: NotificationOptions) {
    this.title = title;
    this.options = options;
    this.data = options.data;
    this.tag = options.tag ?? '';
    shown.set(options.tag ?? '', this);
    count++;
  }
  close() {
    shown.delete(this.options.tag ?? '');
  }
}
const texts = () => [...shown.values()].map(({ options, title }) => `${title}: ${options.body}`);

const sounds: string[] = [];
const visited: string[] = [];
let memory: PresenterMemory;
let readUntil = 0;
let host: PresenterHost;
let release: () => void;

beforeEach(() => {
  shown.clear();
  count = 0;
  sounds.length = 0;
  readUntil = 0;
  vi.useFakeTimers({ now: START_MS, toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout'] });
  vi.stubGlobal('Notification', Recorded);
  vi.stubGlobal(
    'Audio',
    class {
      play = async () => void sounds.push('ding');
      pause() {}
    },
  );
  localStorage.setItem('ostrel:notification-sound', '{"enabled":true}');
  vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  const queryClient = new QueryClient();
  queryClient.setQueryData(authorQueryKey(ANA), { metadata: { name: 'Ana' } });
  queryClient.setQueryData(authorQueryKey(BEN), { metadata: { name: 'Ben' } });
  host = {
    nostr: {} as RelayPool,
    queryClient,
    mediaPolicy: { proxy: '' },
    blossomServers: [],
    isAvatarShown: () => true,
    navigate: (path) => void visited.push(path),
    around: {
      self: ME,
      prefs: DEFAULT_PUSH_PREFS,
      mutedPubkeys: new Set(),
      groupRelays: new Map(),
      joinedAtMs: new Map(),
      channelLevel: () => 'all',
      tavrineChannelLevel: () => 'all',
      dmLevel: () => 'all',
      isKnownConversation: (key) => key === ANA,
      getLastRead: () => readUntil,
    },
  };
  memory = new PresenterMemory(ME);
  release = startPresenter(memory, () => host);
});
afterEach(() => {
  release();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const dm = (text: string, afterSecs: number, from = ANA): NotifyCandidate => ({
  plane: 'dm',
  author: from,
  createdAt: START_MS / 1000 + afterSecs,
  mention: true,
  kind: 14,
  eventId: text,
  roomKey: `dm:${from}`,
  readKey: `dm:${from}`,
  path: `/dm/${from}/m/${text}`,
  content: text,
  peer: from,
});
async function receive(...candidates: readonly NotifyCandidate[]) {
  dispatchNotifyCandidates(candidates);
  await vi.advanceTimersByTimeAsync(1_000);
}

test('a conversation has one notification, which collects new messages until they are read', async () => {
  await receive(dm('one', 1), dm('two', 1), dm('two', 1));
  expect(texts()).toEqual(['Ana: one\ntwo']);
  expect(sounds.splice(0)).toEqual(['ding']);
  for (const text of ['three', 'four', 'five', 'six']) await receive(dm(text, 3));
  expect(texts()).toEqual(['Ana: two\nthree\nfour\nfive\nsix']);
  expect(sounds.splice(0)).toHaveLength(3);

  readUntil = START_MS / 1000 + 3;
  memory.forgetRead(() => readUntil);
  expect(texts()).toEqual([]);
  await receive(dm('seven', 8));
  expect(texts()).toEqual(['Ana: seven']);
  expect(sounds.splice(0)).toEqual(['ding']);
  shown.get(`dm:${ANA}`)?.onclick?.();
  expect(visited).toEqual([`/dm/${ANA}/m/seven`]);
  expect(texts()).toEqual([]);
});

test('late messages are listed in order, and their notification stays until the newest is read', async () => {
  await receive(dm('late', 5), dm('early', 3));
  expect(texts()).toEqual(['Ana: early\nlate']);
  memory.forgetRead(() => START_MS / 1000 + 3);
  expect(texts()).toHaveLength(1);
});

test('a device whose clock was ahead when the page opened still notifies of new messages', async () => {
  release();
  vi.setSystemTime(START_MS + 600_000);
  memory = new PresenterMemory(ME);
  const stopWatching = memory.watchClock();
  release = startPresenter(memory, () => host);
  setClockOffset(-600_000);
  await receive(dm('old', -1), dm('new', 1));
  expect(texts()).toEqual(['Ana: new']);
  stopWatching();
  resetClockOffset();
});

test.each([
  [
    'changed',
    [
      { ...dm('2', 3), content: 'two', edited: true },
      { ...dm('', 9), deletes: ['to'] },
    ],
    'one\ntwo',
  ],
  ['deleted', [{ ...dm('', 9), deletes: ['to'] }], 'one'],
] as const)(
  'a message that is %s after its notification is updated there without a sound',
  async (_, corrections, left) => {
    await receive(dm('one', 1), dm('to', 3));
    // Longer than the pause after a sound.
    await vi.advanceTimersByTimeAsync(3_000);
    sounds.length = 0;
    for (const correction of corrections) await receive(correction);
    expect([texts(), sounds]).toEqual([[`Ana: ${left}`], []]);
    await receive(dm('three', 10));
    expect(texts()).toEqual([`Ana: ${left}\nthree`]);
    await receive({ ...dm('', 9), deletes: ['three'] });
    expect(texts()).toEqual([`Ana: ${left}`]);

    // Dismissed notifications don't come back.
    shown.get(`dm:${ANA}`)?.onclose?.();
    shown.clear();
    await receive({ ...dm('', 9), deletes: ['one'] });
    expect(texts()).toEqual([]);
  },
);

test('an edited group message replaces the original in its notification', async () => {
  const said = (id: string, content: string, ...tags: string[][]): NotifyCandidate[] => {
    const event = { id, pubkey: ANA, kind: 9, content, created_at: START_MS / 1000 + 1, sig: '' };
    const message = { ...event, tags: [['h', 'tea'], ...tags] } as NostrEvent;
    return [groupCandidate(message, 'wss://groups.example' as RelayUrl, ME) ?? []].flat();
  };
  await receive(...said('a', 'Kettel on'));
  await receive(...said('b', 'Kettle on', ['edited', '1', 'a']));
  expect(texts()).toEqual(['Chat: Ana: Kettle on']);
});

test('message requests share one notification without names and texts', async () => {
  const strangers = Array.from({ length: 6 }, (_, at) => `${at + 4}`.repeat(64) as Pubkey);
  await receive(...strangers.map((stranger) => dm(`buy this ${stranger}`, 1, stranger)));
  expect(texts()).toEqual(['Message request: You have a new message request']);
  expect(memory.pastOf(REQUESTS_TAG)?.soundMs).toHaveLength(6);
});

test('a group notification has the members as its title, and the author before each message', async () => {
  const peer = [ANA, BEN].join();
  const room = { peer, roomKey: `dm:${peer}`, readKey: `dm:${peer}`, mention: false };
  host = { ...host, around: { ...host.around, isKnownConversation: () => true } };
  await receive({ ...dm('I stay', 1), ...room }, { ...dm('I quit', 2, BEN), ...room });
  expect(texts()).toEqual(['Ana, Ben: Ana: I stay\nBen: I quit']);
});

test('a notification has the default icon if the author’s avatar must not be loaded', async () => {
  const picture = 'https://newcomer.example/me.png';
  host.queryClient.setQueryData(authorQueryKey(ANA), { metadata: { name: 'Ana', picture } });
  await receive(dm('one', 1));
  expect(shown.get(`dm:${ANA}`)?.options.icon).toBe(picture);
  host = { ...host, isAvatarShown: () => false };
  await receive(dm('two', 2), { ...dm('three', 2), plane: 't2', roomKey: 'channel', path: '/' });
  for (const room of [`dm:${ANA}`, 'channel']) expect(shown.get(room)?.options.icon).toBe('/favicon.png');
});

const subscribed = { pushManager: { getSubscription: async () => ({}) } };

test.each([
  ['without push', {}],
  ['whose push subscription was never registered', subscribed],
])('in a browser %s, the page shows notifications through its service worker', async (_, push) => {
  const registration = {
    ...push,
    active: {},
    getNotifications: async ({ tag = '' }) => [shown.get(tag)].filter(Boolean),
    showNotification: async (title: string, options: NotificationOptions) => new Recorded(title, options),
  };
  const serviceWorker = Object.assign(new EventTarget(), { getRegistration: async () => registration });
  vi.stubGlobal('navigator', { serviceWorker });
  await receive(dm('hello', 1));
  expect(texts()).toEqual(['Ana: hello']);

  // Another tab, which was opened later, continues the notification.
  release();
  release = startPresenter(new PresenterMemory(ME), () => host);
  await receive(dm('again', 2));
  expect(texts()).toEqual(['Ana: hello\nagain']);

  readUntil = START_MS / 1000 + 1;
  await receive(dm('still there?', 3));
  expect(texts()).toEqual(['Ana: again\nstill there?']);
});

test('an icon whose server does not answer delays other rooms only briefly', async () => {
  const cleo = '9'.repeat(64) as Pubkey;
  host.queryClient.setQueryData(authorQueryKey(cleo), { metadata: { name: 'Cleo' } });
  host = { ...host, around: { ...host.around, isKnownConversation: () => true } };
  const showNotification = async (title: string, options: NotificationOptions) =>
    title === 'Cleo' ? new Promise(() => {}) : new Recorded(title, options);
  const registration = { active: {}, getNotifications: async () => [], showNotification };
  const serviceWorker = Object.assign(new EventTarget(), { getRegistration: async () => registration });
  vi.stubGlobal('navigator', { serviceWorker });
  await receive(dm('one', 1, cleo), dm('two', 1));
  await vi.advanceTimersByTimeAsync(3_000);
  expect(texts()).toEqual(['Ana: two']);
});

type LockRequest = (name: string, run: () => Promise<void>) => Promise<void>;

test.each<[string, number, LockRequest]>([
  [
    'another tab has shown one of them',
    1,
    async (_, run) => {
      await noteNotificationHandled('one');
      return run();
    },
  ],
  [
    'a suspended tab holds the lock',
    2,
    () => {
      void vi.advanceTimersByTimeAsync(10_000);
      return new Promise(() => {});
    },
  ],
  ['the browser refuses locks', 2, () => Promise.reject(new Error('denied'))],
])('the notification lists both messages if %s', async (_, shownHere, request) => {
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('IDBKeyRange', IDBKeyRange);
  vi.stubGlobal('navigator', { locks: { request } });
  dispatchNotifyCandidates([dm('one', 1), dm('two', 2)]);
  await vi.waitFor(() => expect([texts(), count]).toEqual([['Ana: one\ntwo'], shownHere]));
});

test('with push enabled, a hidden page notifies only of events that the worker hands over', async () => {
  release();
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('IDBKeyRange', IDBKeyRange);
  const worker = new EventTarget();
  localStorage.setItem('ostrel:push-last-set:v1', '{}');
  onTestFinished(() => localStorage.removeItem('ostrel:push-last-set:v1'));
  const registration = {
    ...subscribed,
    active: {},
    showNotification: async (title: string, options: NotificationOptions) => new Recorded(title, options),
  };
  const serviceWorker = Object.assign(worker, { getRegistration: async () => registration });
  vi.stubGlobal('navigator', { serviceWorker });
  release = startPresenter(memory, () => host);
  // Longer than the pause after the sound of a previous test.
  await vi.advanceTimersByTimeAsync(60_000);

  await receive(dm('hidden', 1));
  expect(texts()).toEqual([]);
  expect(sounds.splice(0)).toEqual(['ding']);
  const answers: unknown[] = [];
  const ask = (type: string, eventId: string) => {
    const ports = [{ postMessage: ({ outcome }: { outcome: string }) => answers.push(outcome) }];
    worker.dispatchEvent(Object.assign(new Event('message'), { data: { type, eventId }, ports }));
  };
  await receive(dm('by a clock that is ahead', 70));
  ask('sarvik-push-worker-claim', 'by a clock that is ahead');
  await vi.waitFor(() => expect(answers).toEqual(['worker']));

  ask('sarvik-push-open', 'wrap');
  // The worker is done with it, although the page is still finding out what is in it.
  await noteNotificationHandled('wrap');
  await receive({ ...dm('handed over', 1), wrapId: 'wrap' });
  await vi.waitFor(() => expect(texts()).toEqual(['Ana: handed over']));
});

test('a page notifies of what arrived while it was loading, unless the worker or another tab has done so', async () => {
  release();
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('IDBKeyRange', IDBKeyRange);
  onTestFinished(keepEarlyCandidates());
  await noteNotificationHandled('pushed');
  await receive(dm('pushed', 0), dm('missed', 0));
  release = startPresenter(memory, () => host);
  await vi.waitFor(() => expect(texts()).toEqual(['Ana: pushed\nmissed']));
  await vi.waitFor(async () => expect(await isNotificationHandled('missed')).toBe(true));

  release();
  release = startPresenter(new PresenterMemory(ME), () => host);
  await receive(dm('missed', 0), dm('later', 1));
  await vi.waitFor(() => expect(texts()).toEqual(['Ana: missed\nlater']));
  expect(count).toBe(2);
});

test('a new device looks up the name of an author before it notifies', async () => {
  vi.stubGlobal('indexedDB', new IDBFactory());
  const carl = '4'.repeat(64) as Pubkey;
  const profile = { id: 'a', pubkey: carl, kind: 0, content: '{"name":"Carl"}', tags: [], created_at: 1, sig: '' };
  const query = vi.fn<RelayPool['query']>(async () => [profile as unknown as NostrEvent]);
  const around = { ...host.around, isKnownConversation: () => true };
  host = { ...host, around, nostr: { query } as Partial<RelayPool> as RelayPool };
  await receive(dm('one', 1, carl), dm('two', 1, carl));
  await vi.waitFor(() => expect(texts()).toEqual(['Carl: one\ntwo']));
  expect(query).toHaveBeenCalledOnce();
});

test('an account that was left causes no more notifications, not even for pending messages', async () => {
  dispatchNotifyCandidates([dm('secret', 1)]);
  announceAccountExit(ME, ANA);
  await receive(dm('another', 2));
  expect(texts()).toEqual([]);
});

test('a hidden tab does not notify of a message that is being read in another tab', async () => {
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  onTestFinished(() => hidden.mockRestore());
  // Longer than the pause after the sound of a previous test.
  await vi.advanceTimersByTimeAsync(120_000);
  setTimeout(() => (readUntil = START_MS / 1000 + 1), 300);
  await receive(dm('read', 1));
  expect([texts(), sounds]).toEqual([[], []]);
  await receive(dm('unread', 2));
  expect([texts(), sounds]).toEqual([['Ana: unread'], ['ding']]);
});
