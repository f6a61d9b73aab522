/*
 * Runs group pages of several members against a test relay, and checks what each device shows and
 * what the relay holds. Before each test, new servers get one group with an admin and two plain
 * members. Tests put signed events on the relay directly or act through a device's screen, then
 * poll until the expected texts appear. Closing a device and opening it under the same name stands
 * for a reload, with its stored data kept. The IndexedDB replacement is imported first, so that it
 * is in place before other modules look for a database.
 */
import 'fake-indexeddb/auto';
import { beforeEach, expect, test, vi } from 'vitest';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { NEW_GROUP, nowSecs } from '../../../test/network/groups/group-rules.ts';
import type { GroupServers } from '../../../test/network/groups/group-servers.ts';
import { memberNamed, type MemberName } from '../../../test/network/seed-members.ts';
import type { GroupDevice } from './group-device.fixture.tsx';
import { openOn, SOON, startServers } from './group-places.fixture.ts';

const GROUP = 'shed';
const HOUR = 3_600;
/**
 * `eve` is the seed member 'lin', and `ann` is 'alice'. Devices are opened with the seed names, so
 * `openAs('lin')` acts for `eve`.
 */
const [ann, bob, eve] = (['alice', 'bob', 'lin'] as const).map(memberNamed);
let servers: GroupServers;

beforeEach(async () => {
  servers = await startServers();
  // Only the first member, `ann`, gets the admin role. The empty lists make the other two members
  // without a role.
  const members = new Map([ann!, bob!, eve!].map(({ pubkey }, at) => [pubkey, at === 0 ? ['admin'] : []] as const));
  servers.groups.found({ ...NEW_GROUP, id: GROUP, tags: [['name', 'Shed']], members });
});

/**
 * The device is named after the member unless a test says otherwise. Another name gives the same
 * account a second device, and a shared name puts two accounts on one device.
 */
const openAs = (name: MemberName, device: string = name): Promise<GroupDevice> =>
  openOn(device, ({ openGroup }) => openGroup(memberNamed(name), servers.relay.url, GROUP));

/**
 * Only signs the message. It reaches the relay when a test adds it there, which bypasses the
 * checks for published events.
 */
const said = (name: MemberName, content: string, agoSecs: number, tags: string[][] = []) =>
  memberNamed(name).sign({ kind: 9, content, created_at: nowSecs() - agoSecs, tags: [['h', GROUP], ...tags] });
const textsOf = ({ screen }: GroupDevice) => screen.data.map(({ content }) => content);
/**
 * Searches the latest render and assumes a match, so wait with `shows` before using the result.
 */
const find = ({ screen }: GroupDevice, text: string) => screen.data.find(({ content }) => content === text)!;
/**
 * Compares the whole list, so a wrong order, a duplicate or an extra message fails as well as a
 * missing one.
 */
const shows = (device: GroupDevice, texts: string[]) => vi.waitFor(() => expect(textsOf(device)).toEqual(texts), SOON);

test('messages, reactions, replies, edits and deletions reach all members of a group', async () => {
  const hers = await openAs('alice');
  const his = await openAs('bob');
  await hers.screen.send('Is the saw back?');
  await shows(his, ['Is the saw back?']);
  // Sent together, the two may have the same `created_at` in seconds, and must still appear in the
  // order of sending.
  await Promise.all([his.screen.send('Yes'), his.screen.send('It is rusty')]);
  await shows(hers, ['Is the saw back?', 'Yes', 'It is rusty']);
  // `status` has entries for messages that aren't confirmed yet, so it becomes empty when the
  // relay has accepted them.
  await vi.waitFor(() => expect(his.screen.status).toEqual({}), SOON);

  // Looks the message up on each call instead of keeping one from an earlier render.
  const question = () => find(his, 'Is the saw back?');
  his.screen.reactionsFor(question().id)!.react({ content: '🪚' });
  await his.screen.reply(question(), 'Since noon');
  const isAnswered = (device: GroupDevice, id: string) =>
    vi.waitFor(() => {
      expect(device.screen.reactionsFor(id)?.tallies).toMatchObject([{ key: '🪚', count: 1 }]);
      expect(device.screen.threadRepliesFor(id)).toMatchObject([{ content: 'Since noon' }]);
    }, SOON);
  await isAnswered(hers, question().id);

  // Replies and reactions stay with the message, although its id has changed.
  await hers.screen.edit(find(hers, 'Is the saw back?'), ' Is the big saw back? ');
  // The new text is trimmed, and keeps the first place because the edit reuses `created_at`. The
  // reply also appears in the timeline, at its end.
  const edited = ['Is the big saw back?', 'Yes', 'It is rusty', 'Since noon'];
  await shows(his, edited);
  await isAnswered(his, find(his, 'Is the big saw back?').id);
  // `edit` resolves without waiting for the deletion of the old message, so the relay has to be
  // polled.
  await vi.waitFor(() =>
    expect(servers.relay.events.filter(({ content }) => content === 'Is the saw back?')).toEqual([]),
  );

  await his.screen.deleteOwn(find(his, 'Yes'));
  await shows(hers, edited.toSpliced(1, 1));
  // This device opens after the edit and never saw the old id, to which the reaction and the reply
  // were sent. It can connect them only through the ids that the new message lists.
  const tablet = await openAs('lin');
  await shows(tablet, edited.toSpliced(1, 1));
  await isAnswered(tablet, find(tablet, 'Is the big saw back?').id);
});

test('authors and admins can delete a message; other members can’t, even with a forged deletion', async () => {
  servers.relay.add(said('bob', 'mine', 30), said('bob', 'rude', 20));
  const his = await openAs('bob');
  const theirs = await openAs('lin');
  await shows(theirs, ['mine', 'rude']);
  // Tries both ways to delete: as the author, and as a moderator. `lin` is neither the author of
  // the message nor an admin.
  await expect(theirs.screen.deleteOwn(find(theirs, 'mine'))).rejects.toThrow('written by somebody else');
  await expect(theirs.screen.deleteEvent({ eventId: find(theirs, 'mine').id })).rejects.toThrow('only admins');
  // A deletion that the relay accepts by mistake has no effect.
  servers.relay.add(
    eve!.sign({
      kind: 5,
      content: '',
      created_at: nowSecs(),
      tags: [
        ['h', GROUP],
        ['e', find(theirs, 'mine').id],
      ],
    }),
  );
  const hers = await openAs('alice');
  await hers.screen.deleteEvent({ eventId: find(hers, 'rude').id });
  // 'rude' is gone although the admin didn't write it, while 'mine' has survived the forged
  // deletion on all three devices.
  for (const device of [his, theirs, hers]) await shows(device, ['mine']);

  // The reopened device starts from what it stored, which must not bring 'rude' back or lose
  // 'mine'.
  his.close();
  await shows(await openAs('bob'), ['mine']);
});

test('the whole history loads despite a stray old message, a long absence or a relay that lost it', async () => {
  // One message a minute: '0' is 100 minutes old and '99' is one minute old.
  const history = Array.from({ length: 100 }, (_, at) => said('bob', `${at}`, (100 - at) * 60));
  // The stray message is 37.5 days old. A device that took its oldest message as the start of a
  // complete history would miss everything in between.
  servers.relay.add(said('bob', 'stray', 900 * HOUR), ...history.slice(0, 20));
  const first = await openAs('bob');
  await shows(first, ['stray', ...history.slice(0, 20).map(({ content }) => content)]);
  first.close();

  // 80 messages arrive while the device is closed. The newest page has 30, so 50 more must be
  // fetched to close the gap.
  servers.relay.add(...history.slice(20));
  const again = await openAs('bob');
  await shows(again, ['stray', ...history.map(({ content }) => content)]);

  const fresh = await openAs('lin');
  // Checked without polling: the first page must be there when `openAs` resolves, and it has
  // exactly the latest 30 messages.
  expect(textsOf(fresh)).toEqual(history.slice(-30).map(({ content }) => content));
  for (let pages = 0; pages < 4; pages++) await fresh.screen.loadOlder();
  await shows(fresh, ['stray', ...history.map(({ content }) => content)]);
  fresh.close();

  // From here on, the old messages can only come from the device's own storage. 'new' is added
  // after opening and shows that live messages still arrive.
  servers.relay.clear();
  const later = await openAs('lin');
  servers.relay.add(said('bob', 'new', 0));
  await vi.waitFor(() => expect(textsOf(later)).toContain('new'), SOON);
  for (let pages = 0; pages < 5; pages++) await later.screen.loadOlder();
  await shows(later, ['stray', ...history.map(({ content }) => content), 'new']);
});

test('the message that a reply answers is loaded however old it is, unless it was deleted', async () => {
  const [question, rude] = [said('bob', 'Who has the saw?', 900 * HOUR), said('bob', 'Thief!', 800 * HOUR)];
  // These 30 newer messages keep the two old ones off the first page, so they must be fetched by
  // id.
  const since = Array.from({ length: 30 }, (_, at) => said('bob', `${at}`, 90 - at));
  const answers = [question, rude].map(({ id }) => said('alice', 'Me', 40, [['q', id]]));
  // Has no `h` tag, so the group's own subscription doesn't deliver it. It must be found by the id
  // of the message that it deletes.
  const deletion = bob!.sign({ kind: 5, content: '', created_at: nowSecs(), tags: [['e', rude.id]] });
  servers.relay.add(question, rude, ...since, ...answers, deletion);
  const hers = await openAs('alice');
  // The list must have exactly one entry, so the deleted message may not appear beside the
  // question.
  await vi.waitFor(() => expect(hers.screen.answered).toMatchObject([{ id: question.id }]), SOON);
});

// Each function picks which of the 100 missed messages, '20' to '119', the device has already
// stored by another way. The second picks '90' to '119', the third only '115'. Stored messages
// that are newer than the gap must not make it look closed.
test.each<[string, (missed: NostrEvent[]) => NostrEvent[]]>([
  ['all missed messages', (missed) => missed],
  ['only the latest missed messages', (missed) => missed.slice(-30)],
  ['only one of the missed messages', (missed) => missed.slice(-5, -4)],
])('the group timeline has no gap if the device has cached %s', async (_, gotOf) => {
  const history = Array.from({ length: 120 }, (_each, at) => said('bob', `${at}`, (120 - at) * 60));
  servers.relay.add(...history.slice(0, 20));
  const first = await openAs('bob');
  await shows(
    first,
    history.slice(0, 20).map(({ content }) => content),
  );
  const { chatSnapshots } = await import('#src/dm/snapshots/chat-snapshots.ts');
  // The device must have noted its visit before it closes, because the next opening relies on that
  // to find the gap.
  const isNoted = () => chatSnapshots.ids().some((chat) => chat.includes(servers.relay.url));
  await vi.waitFor(() => expect(isNoted()).toBe(true), SOON);
  first.close();
  const { getEventStore } = await import('#src/core/store/event-store.ts');
  const store = await getEventStore();
  const missed = history.slice(20);
  // Written straight to the store, as if they had arrived outside the group page. The relay is
  // given too, because the page queries the store by relay.
  await Promise.all(gotOf(missed).map((event) => store.event(event, { relay: servers.relay.url })));

  // Signed again with a date 900 hours ahead. The expected list lacks it, so it must neither be
  // shown nor disturb the search for the gap.
  const ahead = memberNamed('lin').sign({ ...said('lin', 'later', 0), created_at: nowSecs() + 900 * HOUR });
  servers.relay.add(...missed, ahead);
  await shows(
    await openAs('bob'),
    history.map(({ content }) => content),
  );
});

test('messages cached by one account are not shown to another account on the same device', async () => {
  const members = new Map([[ann!.pubkey, ['admin']]]);
  servers.groups.change(GROUP, { tags: [['name', 'Shed'], ['private']], members });
  servers.relay.add(said('alice', 'between us', 30));
  const hers = await openAs('alice', 'shared');
  await shows(hers, ['between us']);
  hers.close();
  // With the relay down, whatever `bob` sees would have to come from the shared device.
  servers.relay.script({ down: true });
  const his = await openAs('bob', 'shared');
  // Waits for the failure first. An empty list before that could just mean that the page is still
  // loading.
  await vi.waitFor(() => expect(his.screen.syncFailed).toBe(true), SOON);
  expect(textsOf(his)).toEqual([]);
});

test('refused edits and deletions change nothing, and unsent messages survive a reload', async () => {
  servers.relay.add(said('bob', 'old', 30));
  const his = await openAs('bob');
  servers.relay.script({ refuseEvents: 'restricted: not today' });
  // Unlike an edit, sending doesn't reject when the relay refuses. The message stays in the
  // timeline and is marked as failed.
  await his.screen.send('late');
  await vi.waitFor(() => expect(his.screen.status[find(his, 'late').id]).toBe('failed'), SOON);
  await expect(his.screen.edit(find(his, 'old'), 'new')).rejects.toThrow('not today');
  // The edited version was added as soon as it was signed, so this also checks that it was
  // withdrawn again.
  await shows(his, ['old', 'late']);
  await expect(his.screen.deleteOwn(find(his, 'old'))).rejects.toThrow('not today');
  await his.screen.send('never');
  await his.screen.send('later');
  await shows(his, ['old', 'late', 'never', 'later']);
  // Discards one unsent message. It must stay away after the reload, and must never reach the
  // relay.
  his.screen.removeOptimistic(find(his, 'never').id);
  await shows(his, ['old', 'late', 'later']);

  // The relay no longer refuses events but can't be reached, so the reloaded page depends on what
  // the device has kept.
  servers.relay.script({ refuseEvents: '', down: true });
  his.close();
  const reloaded = await openAs('bob');
  await shows(reloaded, ['old', 'late', 'later']);
  await vi.waitFor(() => expect(Object.keys(reloaded.screen.status)).toHaveLength(2), SOON);
  servers.relay.script();
  // Retries only 'late'. 'later' must keep its entry in `status`, which shows that a retry
  // concerns a single message.
  await reloaded.screen.retry(find(reloaded, 'late'));
  const { id } = find(reloaded, 'later');
  await vi.waitFor(() => expect(Object.keys(reloaded.screen.status)).toEqual([id]), SOON);
  // As if the outbox had delivered it.
  const { deleteOutboxRecord } = await import('#src/core/publish/outbox.ts');
  await deleteOutboxRecord(id);
  await vi.waitFor(() => expect(reloaded.screen.status).toEqual({}), SOON);
  // 'later' is not expected here, because its outbox record was deleted by hand instead of being
  // delivered.
  expect(servers.relay.events.map(({ content }) => content)).toEqual(expect.arrayContaining(['old', 'late']));
  expect(servers.relay.events.some(({ content }) => content === 'never')).toBe(false);
});

test('an edit shows only the new text if the relay refuses to delete the old message', async () => {
  servers.relay.add(said('bob', 'tpyo', 30));
  const his = await openAs('bob');
  // Refuses deletions only, so the new message gets through and the old one remains.
  servers.relay.script({ refuseEvents: ({ kind }) => (kind === 5 ? 'error: disk is full' : undefined) });
  await his.screen.edit(find(his, 'tpyo'), 'typo');
  // The second device receives both versions from the relay, and must hide the old one because the
  // new one lists its id.
  for (const device of [his, await openAs('lin')]) await shows(device, ['typo']);
  expect(servers.relay.events.filter(({ content }) => content === 'tpyo')).toHaveLength(1);
});

test('a user who is added to a private group sees its messages immediately', async () => {
  const members = new Map([[ann!.pubkey, ['admin']]]);
  servers.groups.change(GROUP, { tags: [['name', 'Shed'], ['private']], members });
  servers.relay.add(said('alice', 'between us', 30));
  const his = await openAs('bob');
  // A refusal by the relay is an answer, not a failed sync: the page is empty but reports no
  // error.
  expect([textsOf(his), his.screen.syncFailed]).toEqual([[], false]);
  // The page stays open, so it must notice the new membership by itself.
  servers.groups.letIn(servers.groups.groups.get(GROUP)!, bob!.pubkey);
  await shows(his, ['between us']);
});

test('concurrent pins and unpins on two admin devices are merged', async () => {
  const messages = ['a', 'b', 'c'].map((text, at) => said('bob', text, 30 - at));
  servers.relay.add(...messages);
  const [a, b, c] = messages.map(({ id }) => id);
  servers.groups.change(GROUP, { pins: [['e', c!]] });
  const hers = await openAs('alice');
  const hisTablet = await openAs('alice', 'tablet');
  await vi.waitFor(() => expect(hers.screen.pinnedRefs).toEqual([c]), SOON);
  // Both devices know the list with only `c` when they start. If one wrote back its whole list, it
  // would undo the change of the other.
  await Promise.all([hers.screen.pin(a!), hisTablet.screen.pin(b!), hisTablet.screen.unpin(c!)]);
  const pinned = servers.groups.groups.get(GROUP)!.pins.map(([, id]) => id);
  // Compared as sets, because the order depends on which device is served first.
  expect(new Set(pinned)).toEqual(new Set([a, b]));
});

test('currentIdOf follows an edit by the message’s author, but no forged one', async () => {
  const sign = (name: MemberName, kind: number, ...ids: string[]) =>
    memberNamed(name).sign({
      kind,
      content: '',
      created_at: nowSecs(),
      tags: [['h', GROUP], ...ids.map((id) => ['e', id])],
    });
  const [old, gone, removed] = [900, 800, 700].map((hours) => said('alice', `${hours}`, hours * HOUR));
  // 27 messages and the three edits below make a full page of 30, so the old message isn't on it.
  const since = Array.from({ length: 27 }, (_, at) => said('bob', `${at}`, 90 - at));
  // The former ids start at the third element of the tag, after its name and a time, here '1'.
  const naming = (name: MemberName, content: string, agoSecs: number, { id }: NostrEvent) =>
    said(name, content, agoSecs, [['edited', '1', id]]);
  const [forged, late, own] = [
    naming('lin', 'Pay me', 20, old!),
    naming('alice', 'Removed', 15, removed!),
    naming('alice', 'At one', 10, gone!),
  ];
  // Of the three old messages, the relay has only `old`. The authors of `gone` and `removed` can't
  // be read from the messages themselves.
  servers.relay.add(old!, ...since, forged!, late!, own!);
  // The deletion by `alice` names `gone` and `removed`, which ties both to her. The one by `lin`
  // names a message of `alice`, so it must not pass for proof of authorship. Kind 9005 is a
  // removal by an admin, after which an edit must not stand in for the message.
  servers.relay.add(sign('lin', 5, old!.id), sign('alice', 5, gone!.id, removed!.id), sign('alice', 9005, removed!.id));
  const his = await openAs('bob');
  await vi.waitFor(() => expect(his.screen.currentIdOf(gone!.id)).toBe(own!.id), SOON);
  // Checked after the genuine edit has taken effect, so unchanged ids don't just mean that nothing
  // was loaded yet.
  for (const { id } of [old!, removed!]) expect(his.screen.currentIdOf(id)).toBe(id);
});

test('an edited message stays pinned, also for members who never loaded the original', async () => {
  const rules = said('bob', 'No smking', 900 * HOUR);
  servers.relay.add(rules);
  servers.groups.change(GROUP, { pins: [['e', rules.id]] });
  const his = await openAs('bob');
  await shows(his, ['No smking']);
  await his.screen.edit(find(his, 'No smking'), 'No smoking');
  // The pin still has the old id, and now the relay no longer has that message. What is left is
  // its deletion, which names the new id.
  await vi.waitFor(() => expect(servers.relay.events.some(({ id }) => id === rules.id)).toBe(false), SOON);
  // 40 newer messages push the edited one off the first page, so `lin` can't find it there by
  // chance.
  servers.relay.add(...Array.from({ length: 40 }, (_, at) => said('bob', `${at}`, 90 - at)));
  const hers = await openAs('lin');
  await vi.waitFor(() => expect(hers.screen.pinned).toEqual(['No smoking']), SOON);
});

test('only reactions sent to the group are counted', async () => {
  const message = said('bob', 'Tea?', 30);
  const react = (name: MemberName, content: string, ...tags: string[][]) =>
    memberNamed(name).sign({ kind: 7, content, created_at: nowSecs() - 20, tags: [['e', message.id], ...tags] });
  // Both reactions name the message, but the first has no `h` tag and must not be counted.
  servers.relay.add(message, react('mateo', '👎'), react('alice', '🫖', ['h', GROUP]));
  const his = await openAs('bob');
  const tallies = () => his.screen.reactionsFor(message.id)?.tallies;
  await vi.waitFor(() => expect(tallies()).toMatchObject([{ key: '🫖' }]), SOON);
  expect(tallies()).toHaveLength(1);
});

test('the groups of a server that is down are read from the cache', async () => {
  const open = () => openOn('alice', ({ openServer }) => openServer(ann!, servers.relay.url));
  const names = (device: Awaited<ReturnType<typeof open>>) => device.screen.data?.map(({ name }) => name);
  const before = await open();
  await vi.waitFor(() => expect(names(before)).toContain('Shed'), SOON);
  before.close();
  // HTTP requests fail as well as the relay connection, so the names can only come from what this
  // device stored before.
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('offline')));
  servers.relay.script({ down: true });
  const after = await open();
  await vi.waitFor(() => expect(names(after)).toContain('Shed'), SOON);
});
