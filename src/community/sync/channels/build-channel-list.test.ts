import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { sealPrivateChannelMetadata } from '#src/community/protocol/editions/seal-private-channel.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey, deriveVoiceSignerKey } from '#src/community/protocol/keys/stream-keys.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type {
  ChannelCategory,
  ChannelKey,
  Community,
  CommunityChannel,
  ControlState,
  FoldedChannel,
} from '#src/community/protocol/types.ts';
import {
  buildCommunityChannelList,
  channelDisplayName,
  currentWriterStreams,
  deletedCommunityChannels,
  filterViewableChannels,
} from './build-channel-list.ts';
import { freshCommunity } from './fresh-community.ts';
import { secretStreamKeys } from './living-streams.ts';

const hex = (digit: string): ChannelId => digit.repeat(64) as ChannelId;
const idOf = (digit: string): Uint8Array => new Uint8Array(32).fill(Number(`0x${digit}${digit}`));
const OWNER = hex('a') as string as Pubkey;
const { community: founded } = freshCommunity('Tavern', OWNER, []);
const oldRoot = { epoch: 0n, key: founded.root, retiredAt: 500 };
const root = randomKey32();
const community: Community = { ...founded, root, rootEpoch: 1n, heldRoots: [{ epoch: 1n, key: root }, oldRoot] };

const keyOf = (digit: string, more: Partial<ChannelKey> = {}): ChannelKey => ({
  id: idOf(digit),
  key: randomKey32(),
  epoch: 3n,
  name: '',
  priors: [],
  ...more,
});
const folded = (digit: string, name: string, more: Partial<FoldedChannel> = {}): FoldedChannel => ({
  channelIdHex: hex(digit),
  name,
  isPrivate: false,
  deleted: false,
  metadata: { name, private: false, ...more.metadata },
  ...more,
});
const stateOf = (channels: readonly FoldedChannel[], more: Partial<ControlState> = {}): ControlState =>
  controlStateWith({
    ownerHex: OWNER,
    channels: new Map(channels.map((channel) => [channel.channelIdHex, channel])),
    ...more,
  });
const category = (digit: string, name: string, position?: string, deleted = false): [string, ChannelCategory] => [
  hex(digit),
  { idHex: hex(digit), name, position, deleted, extra: {} },
];
const namesOf = (channels: readonly CommunityChannel[]): string[] => channels.map(({ name }) => name);
const streamsOf = ({ streams }: CommunityChannel) => streams.map(({ epoch, retiredAt }) => [epoch, retiredAt]);
/** The folded state of a channel that only holders of its key can read. */
function sealed(digit: string, key: ChannelKey, publicUntil?: number): FoldedChannel {
  const metadata = { name: 'council', private: true, view: 'forum' };
  const text = sealPrivateChannelMetadata(metadata, key.key, key.id, key.epoch, undefined, { publicUntil });
  const { sealed: content } = JSON.parse(text) as { sealed: string };
  return folded(digit, '', { isPrivate: true, sealed: { epoch: key.epoch, sealed: content } });
}

test('without a control state, the list has the private channels whose key is known', () => {
  const keys = [keyOf('2', { name: 'b', priors: [{ epoch: 1n, key: root }] }), keyOf('1', { name: 'a' }), keyOf('3')];
  const channels = buildCommunityChannelList({ ...community, privateChannels: keys });
  expect(namesOf(channels)).toEqual(['33333333', 'a', 'b']);
  expect(streamsOf(channels[2]!)).toEqual([
    [3n, undefined],
    [1n, undefined],
  ]);
  expect(channels[2]).toMatchObject({ isPrivate: true, current: { epoch: 3n } });
  expect(channels[2]?.view).toBeUndefined();
});

test('a public channel is read under all roots, and used for writing and calls under the newest', () => {
  const key = keyOf('1', { priors: [{ epoch: 2n, key: root, retiredAt: 9 }] });
  const state = stateOf([folded('1', 'general')]);
  const [channel] = buildCommunityChannelList({ ...community, privateChannels: [key] }, state);
  // The channel was private before, so its own keys come last.
  expect(streamsOf(channel!)).toEqual([
    [1n, undefined],
    [0n, 500],
    [3n, undefined],
    [2n, 9],
  ]);
  expect(channel!.current.group.pk).toBe(deriveChannelStreamKey(root, idOf('1'), 1).pk);
  expect(channel!.voice.room.pk).toBe(deriveVoiceSignerKey(root, idOf('1'), 1).pk);
  // Nobody writes with keys that were replaced long ago.
  expect(secretStreamKeys(channel!)).toHaveLength(2);
});

test('a private channel shows its sealed metadata, and its public history stays readable', () => {
  const key = keyOf('1');
  const state = stateOf([sealed('1', key, 400_999), folded('2', 'other', { isPrivate: true })]);
  const holder = { ...community, privateChannels: [key] };
  const [channel, ...others] = buildCommunityChannelList(holder, state);
  expect(others).toEqual([]);
  expect(channel).toMatchObject({ name: 'council', view: 'forum', isPrivate: true, publicUntil: 400_999 });
  expect(streamsOf(channel!)).toEqual([
    [3n, undefined],
    [1n, 400],
    [0n, 400],
  ]);
  expect([holder, community].map((each) => channelDisplayName(each, state, hex('1')))).toEqual(['council', '11111111']);

  const wrongKey = keyOf('1', { name: 'stored name' });
  const [closed] = buildCommunityChannelList({ ...community, privateChannels: [wrongKey] }, state);
  expect(closed).toMatchObject({ name: 'stored name', view: 'chat' });
  expect(closed?.publicUntil).toBeUndefined();
});

test('certified writers have separate streams, which all readers of the channel can decrypt', () => {
  const pk = (digit: string) => hex(digit) as string as Pubkey;
  const writer = (epoch: number, at: number, digit: string) =>
    ({ at, spell: { kind: 'writer', epoch, pk: pk(digit), root: 0, by: OWNER }, extra: {} }) as const;
  const log = { channel: hex('1'), entries: [writer(1, 10, 'b'), writer(2, 20, 'c')], retired: [], extra: {} };
  const state = stateOf([folded('1', 'news')], { writers: new Map([[hex('1'), log]]) });
  const [channel] = buildCommunityChannelList(community, state);
  const restricted = channel!.streams.filter(({ writer: span }) => span);
  expect(restricted.map(({ epoch, group, writer: span }) => [epoch, group.pk, span?.from, span?.to])).toEqual([
    [1n, pk('b'), 10, 20],
    [0n, pk('b'), 10, 20],
    [1n, pk('c'), 20, undefined],
    [0n, pk('c'), 20, undefined],
  ]);
  const [current] = currentWriterStreams(channel!);
  expect(current?.group).toMatchObject({ pk: pk('c'), restricted: true });
  expect(bytesToHex(current!.group.convKey)).toBe(bytesToHex(channel!.current.group.convKey));
  expect(currentWriterStreams(channel!)).toHaveLength(1);
});

test('invisible and direction-changing characters are removed from channel names', () => {
  const state = stateOf([folded('1', '\u200b\u2060'), folded('2', '\u202enoticeboard')]);
  expect(namesOf(buildCommunityChannelList(community, state)).toSorted()).toEqual(['11111111', 'noticeboard']);
});

test('a deleted channel is returned only by deletedCommunityChannels', () => {
  const state = stateOf([folded('1', 'gone', { deleted: true }), folded('2', 'here')]);
  const holder = { ...community, privateChannels: [keyOf('1'), keyOf('3', { name: 'unknown' })] };
  expect(namesOf(buildCommunityChannelList(holder, state))).toEqual(['here', 'unknown']);
  expect(namesOf(deletedCommunityChannels(holder, state))).toEqual(['gone']);
});

test('channels are sorted by category and rank key, and without ranked roles by legacy position', () => {
  const channelAt = (digit: string, name: string, categoryDigit?: string, position?: string) =>
    folded(digit, name, {
      metadata: {
        name,
        private: false,
        position,
        category: categoryDigit && hex(categoryDigit),
        custom: { 'sarvik.order': { position: 9 - Number(digit) }, 'sarvik.category': { name: ' Old ' } },
      },
    });
  const channels = [
    channelAt('1', 'z', 'c', 'V'),
    channelAt('2', '\u{1F600}', 'c', 'V'),
    channelAt('3', '\uFFFD', 'c', 'V'),
    channelAt('4', 'no place', 'c'),
    channelAt('5', 'upper', 'd', 'V'),
    channelAt('6', 'its category is deleted', 'e', 'V'),
  ];
  const categories = new Map([category('c', 'C', 'b'), category('d', '', 'a'), category('e', 'E', '1', true)]);
  const ranked = buildCommunityChannelList(community, stateOf(channels, { categories, rankedRoster: true }));
  expect(namesOf(ranked)).toEqual(['its category is deleted', 'upper', 'z', '\uFFFD', '\u{1F600}', 'no place']);
  expect(ranked.map((channel) => channel.category)).toEqual([undefined, 'dddddddd', 'C', 'C', 'C', 'C']);

  const old = buildCommunityChannelList(community, stateOf(channels, { categories }));
  expect(old.map(({ position }) => position)).toEqual([3, 4, 5, 6, 7, 8]);
  expect(old[0]).toMatchObject({ category: 'Old' });
});

test('filterViewableChannels applies the roles of the viewer, if roles are ranked', () => {
  const member = hex('f') as string as Pubkey;
  const deny = PERMISSIONS.VIEW_CHANNEL;
  const roster = {
    roles: [],
    grants: [],
    everyone: PERMISSIONS.VIEW_CHANNEL,
    overwrites: [{ scope: hex('2'), target: { kind: 'everyone' }, allow: 0n, deny }],
  } as const;
  const state = stateOf([folded('1', 'open'), folded('2', 'staff')], { roster, rankedRoster: true });
  const channels = buildCommunityChannelList(community, state);
  expect(namesOf(filterViewableChannels(channels, state, member))).toEqual(['open']);
  expect(filterViewableChannels(channels, state, OWNER)).toBe(channels);
  expect(filterViewableChannels(channels, state, undefined)).toBe(channels);
  expect(filterViewableChannels(channels, { ...state, rankedRoster: undefined }, member)).toBe(channels);
});
