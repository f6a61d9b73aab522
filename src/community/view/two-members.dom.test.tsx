import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { loadPageParts, startAs } from '#src/core/names/start-as.fixture.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import type { TestRelay } from '../../../test/network/relay.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { writeInChannel } from '#src/community/sync/wire/write-in-channel.fixture.ts';
import type { DeviceSetup, MemberDevice } from './member-device.fixture.tsx';
import { channelCalendarOf } from './transport/channel-calendar.ts';

const owner = newMember();
const guest = newMember();
let relay: TestRelay;
let community: ReturnType<typeof freshCommunity>['community'];
let general: CommunityChannel;
const devices: MemberDevice[] = [];

beforeEach(async () => {
  relay = await openScreenRelay({ login: 'streams' });
  const fresh = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  community = fresh.community;
  const current = { epoch: 0n, group: deriveChannelStreamKey(community.root, fresh.generalChannelId, 0n) };
  general = { idHex: bytesToHex(fresh.generalChannelId) as ChannelId, current } as CommunityChannel;
  const metadata = { name: 'general', private: false };
  const edition = buildChannelEdition(fresh.generalChannelId, metadata, {
    version: 1,
    actorPubkey: owner.pubkey,
    createdAtSecs: nowSeconds(),
  });
  relay.add(await wrapControlEdition(edition, controlWriteKey(community), new SecretKeySigner(owner.sk)));
});
afterEach(() => {
  for (const device of devices.splice(0)) device.close();
  vi.useRealTimers();
});

async function startDevice(name: string, setup: Omit<DeviceSetup, 'community'>): Promise<MemberDevice> {
  startAs(name);
  const { openDevice } = await import('./member-device.fixture.tsx');
  await loadPageParts();
  const device = openDevice({ ...setup, community });
  devices.push(device);
  await vi.waitFor(() => expect(device.screen.isReady).toBe(true));
  return device;
}

const messagesOf = ({ screen }: MemberDevice) => screen.channel.transport.messages;
const textsOf = (device: MemberDevice) => messagesOf(device).map(({ content }) => content);
const find = (device: MemberDevice, text: string) => messagesOf(device).find(({ content }) => content === text)!;

/** Everything that a member sees of the channel. */
const pictureOf = (device: MemberDevice) => {
  const { pollFor, reactionsFor, replyCountFor, threadRepliesFor } = device.screen.channel.transport;
  return messagesOf(device).map(({ content, created_at, id, pubkey }) => ({
    content,
    created_at,
    pubkey,
    reactions: reactionsFor?.(id)?.tallies.map(({ key, pubkeys }) => [key, ...pubkeys]),
    replies: threadRepliesFor?.(id).map((reply) => reply.content),
    replyCount: replyCountFor?.(id),
    votes: [...(pollFor?.(id)?.tally.counts ?? [])],
  }));
};

const SOON = { interval: 20 };

test('all members, also on a new device, see the same messages, reactions, replies and votes', async () => {
  const alice = await startDevice('alice', { member: owner });
  const bob = await startDevice('bob', { member: guest });
  const ofAlice = () => alice.screen.channel.transport;
  const ofBob = () => bob.screen.channel.transport;

  await alice.screen.send('Ahoy');
  await vi.waitFor(() => expect(textsOf(bob)).toEqual(['Ahoy']), SOON);
  await bob.screen.send('Hello');
  await bob.screen.send('Oops');
  await vi.waitFor(() => expect(textsOf(alice)).toEqual(['Ahoy', 'Hello', 'Oops']), SOON);

  // A reaction only renders one message again.
  const [ahoy, hello] = messagesOf(alice);
  const detailsOfHello = ofAlice().reactionsFor!(hello!.id);
  const reactionsToAhoy = ofBob().reactionsFor!(ahoy!.id)!;
  // Reacting twice before the first one is shown still counts as one reaction.
  for (const content of ['👍', '👍']) reactionsToAhoy.react({ content });
  await vi.waitFor(() => expect(ofAlice().reactionsFor!(ahoy!.id)!.tallies).toMatchObject([{ count: 1 }]), SOON);
  expect(messagesOf(alice)[0]).toBe(ahoy);
  expect(ofAlice().reactionsFor!(hello!.id)).toBe(detailsOfHello);

  await ofAlice().editMessage!(find(alice, 'Ahoy'), 'Ahoy there');
  await ofBob().sendThreadReply!(find(bob, 'Hello'), 'In a thread', []);
  ofBob().deleteMessage!(find(bob, 'Oops'));
  const options = [
    { id: 'a', label: 'Tea' },
    { id: 'b', label: 'Rum' },
  ];
  await ofAlice().sendPoll!({ question: 'What now?', options, pollType: 'singlechoice', durationDays: 0 });
  await vi.waitFor(() => expect(textsOf(bob)).toEqual(['Ahoy there', 'Hello', 'What now?']), SOON);
  await ofBob().pollFor!(find(bob, 'What now?').id)!.vote(['b']);
  const { mineEventId } = ofBob().reactionsFor!(ahoy!.id)!.tallies[0]!;
  ofBob().reactionsFor!(ahoy!.id)!.react({ content: '👍', mineEventId });
  expect(mineEventId).toBeDefined();

  const seen = [
    { content: 'Ahoy there', reactions: [], replies: [], votes: [] },
    { content: 'Hello', reactions: [], replies: ['In a thread'], replyCount: 1 },
    {
      content: 'What now?',
      votes: [
        ['a', 0],
        ['b', 1],
      ],
    },
  ];
  await vi.waitFor(() => expect(pictureOf(alice)).toMatchObject(seen), SOON);
  await vi.waitFor(() => expect(pictureOf(bob)).toEqual(pictureOf(alice)), SOON);
  const tablet = await startDevice('tablet', { member: guest });
  await vi.waitFor(() => expect(pictureOf(tablet)).toEqual(pictureOf(alice)));
});

test('the first author in a new community does not count as established', async () => {
  const alice = await startDevice('founder', { member: owner });
  const { getChannelSightings } = await import('#src/community/sync/store/sightings/sightings.ts');
  const { isEstablishedAuthor } = await import('#src/community/sync/store/sightings/fold-sightings.ts');
  const bob = await startDevice('stranger', { member: guest });
  await bob.screen.send('Look at my picture');
  await vi.waitFor(() => expect(textsOf(alice)).toEqual(['Look at my picture']), SOON);
  startAs('founder');
  await vi.waitFor(() => expect(getChannelSightings(community.idHex)?.authors).toHaveProperty(guest.pubkey), SOON);
  expect(isEstablishedAuthor(getChannelSightings(community.idHex)!, guest.pubkey, Date.now())).toBe(false);
});

test('spam detection includes stored messages that are not loaded', async () => {
  const people = Array.from({ length: 3 }, newMember);
  const startMs = Date.now() - 10_000;
  vi.useFakeTimers({ toFake: ['Date'] });
  for (let index = 0; index < 160; index++) {
    vi.setSystemTime(startMs + index * 50);
    const author = people[index < 30 ? index % 3 : 0]!;
    relay.add(await writeInChannel(general, `Message ${index} of the storm`, author));
  }
  vi.useRealTimers();
  const first = await startDevice('reader', { member: guest });
  const { queryChannelPage } = await import('#src/community/sync/store/channel-queries.ts');
  const stored = () => queryChannelPage(community.idHex, general.idHex, { limit: 200 });
  await vi.waitFor(async () => expect((await stored()).length).toBe(160));
  first.close();
  // The next visit starts with the latest hundred messages, which look like a flood by one person.
  const again = await startDevice('reader', { member: guest });
  await vi.waitFor(() => {
    expect(textsOf(again).length).toBeGreaterThanOrEqual(100);
    expect(again.screen.channel.transport.quarantinedIds).toBeUndefined();
  });
});

test('a deleted event does not reappear in an earlier edition', async () => {
  const alice = await startDevice('planner', { member: owner });
  const bob = await startDevice('visitor', { member: guest });
  const party = { identifier: 'party', kind: 31923, start: '1700000000' } as const;
  vi.useFakeTimers({ toFake: ['Date'] });
  for (const title of ['Party', 'Big party']) {
    vi.setSystemTime(Date.now() + 1_000);
    await channelCalendarOf(alice.screen.channel.calendarSource).save({ ...party, title });
    const titlesFor = ({ screen }: MemberDevice) =>
      channelCalendarOf(screen.channel.calendarSource).events.map((event) => event.title);
    await vi.waitFor(() => expect(titlesFor(bob)).toEqual([title]), SOON);
  }
  alice.screen.channel.transport.deleteMessage!(messagesOf(alice)[0]!);
  for (const device of [alice, bob]) {
    await vi.waitFor(() => expect(device.screen.channel.calendarSource.events).toEqual([]), { timeout: 5_000 });
  }
});

test('an event older than the loaded messages keeps its RSVPs, and is deleted with all its editions', async () => {
  const patient = { interval: 20, timeout: 5_000 };
  const party = { identifier: 'party', kind: 31923, start: '1700000000' } as const;
  const first = await startDevice('desk of the host', { member: owner });
  const calendarOf = ({ screen }: MemberDevice) => channelCalendarOf(screen.channel.calendarSource);
  const titlesFor = (device: MemberDevice) => calendarOf(device).events.map(({ title }) => title);
  const comingFor = (device: MemberDevice) => calendarOf(device).events.map((one) => calendarOf(device).rsvpsFor(one));
  await calendarOf(first).save({ ...party, title: 'Party' });
  await vi.waitFor(() => expect(titlesFor(first)).toEqual(['Party']), patient);
  calendarOf(first).setRsvp(calendarOf(first).events[0]!, 'accepted');
  await vi.waitFor(() => expect(comingFor(first)).toMatchObject([{ accepted: [owner.pubkey] }]), patient);
  // The event's responses are also shown while relays are still being queried.
  const phone = await startDevice('phone of the host', { member: owner });
  await vi.waitFor(() => expect(comingFor(phone)).toMatchObject([{ accepted: [owner.pubkey] }]), patient);
  await new Promise((resolve) => setTimeout(resolve, 1_100)); // Timestamps are in seconds.
  const { communityStore } = await import('#src/community/sync/store/community-store.ts');
  const tags = [
    ['channel', general.idHex],
    ['epoch', '0'],
  ];
  const messages = Array.from({ length: 125 }, (_, index) => ({
    id: index.toString(16).padStart(64, '0'),
    pubkey: guest.pubkey,
    created_at: nowSeconds(),
    kind: 9,
    tags,
    content: `Message ${index}`,
  }));
  await Promise.all(messages.map((message) => communityStore(community.idHex).event(message)));
  first.close();
  phone.close();

  // Either would add the event to the latest messages.
  const { clearChannelSnapshots } = await import('#src/community/sync/store/local/purge-snapshots.ts');
  await clearChannelSnapshots(general.idHex);
  relay.script({ down: true });
  const again = await startDevice('phone of the host', { member: owner });
  await vi.waitFor(() => expect(comingFor(again)).toMatchObject([{ accepted: [owner.pubkey] }]), patient);
  relay.script();
  await calendarOf(again).save({ ...party, title: 'Big party' }, calendarOf(again).events[0]!);
  await vi.waitFor(() => expect(titlesFor(again)).toEqual(['Big party']), patient);
  expect(comingFor(again)).toMatchObject([{ accepted: [owner.pubkey] }]);
  await calendarOf(again).remove(calendarOf(again).events[0]!);
  await vi.waitFor(() => expect(titlesFor(again)).toEqual([]), patient);
});

test('unread marks survive a reload while offline, until the messages are read', async () => {
  const marks: Record<string, number> = {};
  const alice = await startDevice('skipper', { member: owner });
  const bob = await startDevice('sailor', { member: guest, marks });
  // Both pages have been open for hours. The login has to be complete first, because it would be rejected as outdated.
  await alice.screen.send('Good morning');
  await vi.waitFor(() => expect(textsOf(bob)).toEqual(['Good morning']), SOON);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 7_200_000 });
  await alice.screen.send('All quiet');
  vi.setSystemTime(Date.now() + 1_000);
  await alice.screen.send('@everyone land!');
  const unreadOf = ({ screen }: MemberDevice) => [...screen.unread.byChannel.values()];
  await vi.waitFor(() => expect(unreadOf(bob)).toMatchObject([{ mention: true }]), SOON);
  expect(unreadOf(alice)).toEqual([]);
  const secondTab = await startDevice('sailor', { member: guest, marks });
  await vi.waitFor(() => expect(unreadOf(secondTab)).toEqual(unreadOf(bob)), SOON);
  for (const tab of [bob, secondTab]) tab.close();

  relay.script({ down: true });
  const later = await startDevice('sailor', { member: guest, marks });
  expect(textsOf(later)).toEqual(['Good morning', 'All quiet', '@everyone land!']);
  await vi.waitFor(() => expect(unreadOf(later)).toMatchObject([{ mention: true }]), SOON);
  await vi.waitFor(() => expect(later.screen.mentions.mentions).toMatchObject([{ content: '@everyone land!' }]), SOON);
  expect(later.screen.mentions.hasNew).toBe(true);

  for (const [channelId, { latest }] of later.screen.unread.byChannel) later.screen.unread.markRead(channelId, latest);
  later.screen.mentions.markAllRead();
  await vi.waitFor(() => expect(unreadOf(later)).toEqual([]), SOON);
  expect(later.screen.mentions.hasNew).toBe(false);
  // A new array would render the whole conversation again. It can also change while the channel is still opening.
  await vi.waitFor(async () => {
    const { screen } = later;
    screen.mentions.markAllRead();
    await vi.waitUntil(() => later.screen !== screen, SOON);
    expect(messagesOf(later)).toBe(screen.channel.transport.messages);
  }, SOON);
});

test('the feed follows new, edited and deleted messages', async () => {
  const alice = await startDevice('alice', { member: owner });
  const bob = await startDevice('bob', { member: guest });
  const feedOfBob = () => bob.screen.feed.messages.map(({ content }) => content);
  await alice.screen.send('Ahoy');
  await alice.screen.send('Oops');
  await vi.waitFor(() => expect(feedOfBob()).toEqual(['Oops', 'Ahoy']), SOON);
  const [ahoy, oops] = ['Ahoy', 'Oops'].map((text) => find(alice, text));
  await alice.screen.channel.transport.editMessage!(ahoy!, 'Ahoy there');
  alice.screen.channel.transport.deleteMessage!(oops!);
  await vi.waitFor(() => expect(feedOfBob()).toEqual(['Ahoy there']), SOON);
});
