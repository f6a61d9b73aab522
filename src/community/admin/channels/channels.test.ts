import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { buildBanListEdition, buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { banListEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { maySendInChannel } from '#src/community/protocol/roster/may-send-in-channel.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { COMMUNITY_LIST_FRAGMENT_KIND } from '#src/community/sync/list/list-access.ts';
import { presentToasts } from '#src/shell/ui/toasts/toast.ts';
import { AdminDevice, userOf } from '../admin-device.fixture.ts';
import type { CommunityAccess } from '../community-access.ts';
import { setStaffTier } from '../roles/edits/member-roles.ts';
import { createCategory, setOverwrite, setSync } from '../roles/edits/ranked-edits.ts';
import { arrangeChannels } from './arrange-channels.ts';
import {
  deleteChannel,
  publiciseChannel,
  renameChannel,
  setChannelTopic,
  setChannelView,
  updateTopic,
} from './change-channel.ts';
import { attachRepository, detachRepository } from './channel-repositories.ts';
import { noteMove, notedMoves } from './channel-moves.ts';
import { createChannel } from './create-channel.ts';
import { nameCategory, setChannelCategory } from './file-channels.ts';
import { privateChannelReaders } from './private-channel-readers.ts';
import { privatiseChannel } from './privatise-channel.ts';
import { finishMoves } from './unfinished-moves.ts';

const [moderator, member] = [newMember(), newMember()];

let device: AdminDevice;
beforeEach(async () => {
  device = await AdminDevice.open();
  await device.found();
});
afterEach(() => device.close());

const isList = (kind: number) => kind === COMMUNITY_LIST_FRAGMENT_KIND;
const channels = async (): Promise<CommunityChannel[]> =>
  buildCommunityChannelList(device.community, await device.state());
const names = async () => (await channels()).map(({ name }) => name);
const idOf = async (name: string): Promise<ChannelId> => (await channels()).find((each) => each.name === name)!.idHex;
const create = async (name: string, more = {}) =>
  (await createChannel(device.access(), { name, ...more })).channelIdHex;

test('a channel can be created, renamed, described, shown as a forum and deleted', async () => {
  const channelIdHex = await create(' harbour-news ', { view: 'voice' });
  expect((await channels()).find(({ idHex }) => idHex === channelIdHex)).toMatchObject({
    name: 'harbour-news',
    view: 'voice',
  });
  const access = device.access();
  // Concurrently, as by a fast user: none of the changes may undo another.
  await Promise.all([
    renameChannel(access, { channelIdHex, name: 'news' }),
    setChannelTopic(access, { channelIdHex, topic: ' Ships and tides ' }),
    setChannelView(access, { channelIdHex, view: 'forum' }),
  ]);
  expect((await channels()).find(({ idHex }) => idHex === channelIdHex)).toMatchObject({
    name: 'news',
    topic: 'Ships and tides',
    view: 'forum',
  });
  await deleteChannel(access, { channelIdHex });
  expect(await names()).not.toContain('news');
  // Another device may still show the dialog.
  await expect(renameChannel(access, { channelIdHex, name: 'tides' })).rejects.toThrow('was deleted');
});

test('the metadata of a private channel is readable only with its key, also after a change', async () => {
  const { channelIdHex, minted } = await createChannel(device.access(), { name: 'council', isPrivate: true });
  expect(device.community.privateChannels.map(({ key }) => bytesToHex(key))).toContain(bytesToHex(minted!.key));
  await renameChannel(device.access(), { channelIdHex, name: 'elders' });
  expect(await names()).toContain('elders');
  const folded = (await device.state()).channels.get(channelIdHex);
  expect(folded).toMatchObject({ name: '', isPrivate: true, sealed: { epoch: 1n } });

  const withoutKey = { ...device.access(), community: { ...device.community, privateChannels: [] } };
  await expect(renameChannel(withoutKey, { channelIdHex, name: 'mine' })).rejects.toThrow("can't read this private");
  await deleteChannel(withoutKey, { channelIdHex });
  expect((await device.state()).channels.get(channelIdHex)).toMatchObject({ name: '', deleted: true });
});

test('a channel that becomes private always gets a new key, and can become public again', async () => {
  const channelIdHex = await create('terrace');
  const first = await privatiseChannel(device.access(), { channelIdHex });
  expect(first.minted.epoch).toBe(1n);
  expect((await channels()).find(({ idHex }) => idHex === channelIdHex)).toMatchObject({
    name: 'terrace',
    isPrivate: true,
    current: { epoch: 1n },
  });
  await expect(privatiseChannel(device.access(), { channelIdHex })).rejects.toThrow('already private');
  await publiciseChannel(device.access(), { channelIdHex });
  expect((await device.state()).channels.get(channelIdHex)).toMatchObject({ name: 'terrace', isPrivate: false });

  // Another device of the account doesn't know the first key.
  const forgetful = { ...device.access(), community: { ...device.community, privateChannels: [] } };
  for (const relay of device.relays) relay.script({ refuseEvents: ({ kind }) => (isList(kind) ? undefined : 'full') });
  await expect(privatiseChannel(forgetful, { channelIdHex })).rejects.toThrow();
  for (const relay of device.relays) relay.script();
  expect((await privatiseChannel(forgetful, { channelIdHex })).minted.epoch).toBe(2n);
});

test('privatiseChannel rejects if no relay returns the channel’s earlier keys', async () => {
  const channelIdHex = await create('terrace');
  for (const relay of device.relays) relay.script({ closeRequests: 'error: busy' });
  await expect(privatiseChannel(device.access(), { channelIdHex })).rejects.toThrow("wasn't changed");
  for (const relay of device.relays) relay.script();
  expect((await device.state()).channels.get(channelIdHex)?.isPrivate).toBe(false);
});

test('a private channel that all relays refuse is not created', async () => {
  const access = device.access();
  const before = await names();
  for (const relay of device.relays) relay.script({ refuseEvents: ({ kind }) => (isList(kind) ? undefined : 'full') });
  await expect(createChannel(access, { name: 'council', isPrivate: true })).rejects.toThrow('No relay accepted');
  for (const relay of device.relays) relay.script();
  expect(await names()).toEqual(before);
});

test('a banned member is not a reader of a private channel, despite their roles', async () => {
  const channelIdHex = await create('terrace');
  const owner = device.user.pubkey;
  for (const { pubkey } of [moderator, member]) await setStaffTier(device.access(), { member: pubkey, tier: 'admin' });
  const { id } = device.community;
  const state = await device.state();
  const target = { kind: 'role', id: state.roster.roles[0]!.roleId } as const;
  await setOverwrite(device.access(), { scope: channelIdHex, target, allow: PERMISSIONS.VIEW_CHANNEL, deny: 0n });
  const readers = async () => privateChannelReaders(await device.state(), channelIdHex, owner);
  expect(new Set(await readers())).toEqual(new Set([owner, moderator.pubkey, member.pubkey]));
  const fields = nextEditionFields(state, id, owner, banListEntityId(id));
  await device.writeByHand(device.owner, buildBanListEdition(id, [member.pubkey], fields));
  expect(await readers()).toEqual([owner, moderator.pubkey]);
});

test('only members with the permission can change channels, even by events written by hand', async () => {
  const channelIdHex = await create('news');
  await setStaffTier(device.access(), { member: moderator.pubkey, tier: 'admin' });
  const asMember = device.access(userOf(member));
  const refused: readonly ((access: CommunityAccess) => Promise<unknown>)[] = [
    (access) => createChannel(access, { name: 'mine' }),
    (access) => renameChannel(access, { channelIdHex, name: 'mine' }),
    (access) => setChannelView(access, { channelIdHex, view: 'forum' }),
    (access) => privatiseChannel(access, { channelIdHex }),
    (access) => setChannelCategory(access, { channelIdHex }),
    (access) => arrangeChannels(access, [{ idHex: channelIdHex, position: 0 }]),
    (access) => deleteChannel(access, { channelIdHex }),
  ];
  for (const change of refused) await expect(change(asMember)).rejects.toThrow(/permission/);

  const state = await device.state();
  const { id } = device.community;
  const fields = nextEditionFields(state, id, member.pubkey, channelIdHex);
  const metadata = { name: 'mine', private: false };
  await device.writeByHand(member, buildChannelEdition(parseHex32(channelIdHex), metadata, fields));
  await device.writeByHand(
    member,
    buildChannelEdition(new Uint8Array(32).fill(7), metadata, { ...fields, version: 1 }),
  );
  expect(await names()).not.toContain('mine');
  await renameChannel(device.access(userOf(moderator)), { channelIdHex, name: 'tides' });
  expect(await names()).toContain('tides');
});

test('channels in a category inherit its permissions', async () => {
  const [news, tides] = [await create('news'), await create('tides')];
  const access = device.access();
  await nameCategory(access, { channelIds: [news, tides], name: 'Sea' });
  const sea = [...(await device.state()).categories!.values()].find(({ name }) => name === 'Sea')!;
  expect((await channels()).filter(({ category }) => category === 'Sea')).toHaveLength(2);
  expect((await device.state()).roster.syncs?.get(news)).toBe(sea.idHex);

  await nameCategory(access, { channelIds: [], categoryId: sea.idHex, name: 'Ocean' });
  await setChannelCategory(access, { channelIdHex: tides });
  expect((await channels()).find(({ idHex }) => idHex === tides)?.category).toBeUndefined();
  await expect(setChannelCategory(access, { channelIdHex: tides, category: 'Sea' })).rejects.toThrow('no category');
  await setChannelCategory(access, { channelIdHex: tides, category: 'Ocean' });
  expect((await channels()).filter(({ category }) => category === 'Ocean')).toHaveLength(2);
  const inside = await create('waves', { category: sea.idHex });
  expect((await device.state()).roster.syncs?.get(inside)).toBe(sea.idHex);
});

test('a new channel in a read-only category is never open to all, even if relays fail', async () => {
  const access = device.access();
  const category = await createCategory(access, { name: 'Announcements' });
  const everyone = { kind: 'everyone' } as const;
  await setOverwrite(access, { scope: category, target: everyone, allow: 0n, deny: PERMISSIONS.SEND_MESSAGES });
  const mayWrite = async (id: ChannelId) => maySendInChannel(await device.state(), id, member.pubkey);
  expect(await mayWrite(await create('news', { category }))).toBe(false);

  const before = await names();
  const taken = new Set<string>();
  const refuseEvents = ({ id }: { readonly id: string }) =>
    taken.size < 1 || taken.has(id) ? void taken.add(id) : 'error: full';
  for (const relay of device.relays) relay.script({ refuseEvents });
  await expect(create('rules', { category })).rejects.toThrow('full');
  expect(await names()).toEqual(before);

  for (const relay of device.relays) relay.script();
  const channelIdHex = await create('square');
  taken.clear();
  for (const relay of device.relays) relay.script({ refuseEvents });
  const shown: unknown[] = [];
  presentToasts({ show: ({ title }) => void shown.push(title), dismiss: () => {} });
  await setChannelCategory(access, { channelIdHex, category });
  expect([shown, await mayWrite(channelIdHex)]).toEqual([['#square keeps its own permissions'], true]);
});

test.each<[string, (id: ChannelId, category: string) => Promise<void>]>([
  ['filed', (channelIdHex, category) => setChannelCategory(device.access(), { channelIdHex, category })],
  ['arranged', (idHex, category) => arrangeChannels(device.access(), [{ idHex, position: 1, category }])],
])('a channel that is %s gets the permissions of its category though the page was closed', async (_, move) => {
  const access = device.access();
  const category = await createCategory(access, { name: 'Announcements' });
  const everyone = { kind: 'everyone' } as const;
  await setOverwrite(access, { scope: category, target: everyone, allow: 0n, deny: PERMISSIONS.SEND_MESSAGES });
  const id = await create('square');
  const mayWrite = async () => maySendInChannel(await device.state(), id, member.pubkey);

  let noted: ReturnType<typeof notedMoves> | undefined;
  const refuseEvents = () => {
    noted ??= notedMoves(access);
    return undefined;
  };
  for (const relay of device.relays) relay.script({ refuseEvents });
  await move(id, category);
  expect([await noted, await notedMoves(access), await mayWrite()]).toEqual([[[id, category]], [], false]);

  // What a page leaves that closes before the second step.
  await setSync(access, { channelIdHex: id });
  noteMove(access, id, category);
  expect(await mayWrite()).toBe(true);
  await finishMoves(access);
  expect([await notedMoves(access), await mayWrite()]).toEqual([[], false]);

  // Somebody has moved it elsewhere since.
  await setChannelCategory(access, { channelIdHex: id });
  await setSync(access, { channelIdHex: id });
  noteMove(access, id, category);
  await finishMoves(access);
  expect([await notedMoves(access), await mayWrite()]).toEqual([[], true]);
});

test('channels can be moved within their category and into another one', async () => {
  for (const name of ['a', 'b', 'c']) await create(name);
  const access = device.access();
  const order = async () => (await names()).filter((name) => name.length === 1).join('');
  const [a, b, c] = [await idOf('a'), await idOf('b'), await idOf('c')];
  await arrangeChannels(access, [{ idHex: c, position: 0 }]);
  expect(await order()).toBe('cab');
  await arrangeChannels(access, [{ idHex: b, position: (await names()).indexOf('a') }]);
  await arrangeChannels(access, [{ idHex: c, position: 99 }]);
  expect(await order()).toBe('bac');

  const category = await createCategory(access, { name: 'Quay' });
  const visible = await names();
  await arrangeChannels(access, [
    { idHex: a, position: visible.length - 1, category },
    { idHex: c, position: visible.length - 2, category },
  ]);
  expect(await order()).toBe('bca');
  expect((await channels()).filter(({ categoryId }) => categoryId === category).map(({ name }) => name)).toEqual([
    'c',
    'a',
  ]);
});

test('channels that are moved to a category at the same time get different positions', async () => {
  const moved = [await create('a'), await create('b')];
  const access = device.access();
  const category = await createCategory(access, { name: 'Quay' });
  await Promise.all(moved.map((idHex) => arrangeChannels(access, [{ idHex, position: 9, category }])));
  const keys = (await channels()).flatMap(({ categoryId, positionKey }) => (categoryId ? positionKey : []));
  expect(new Set(keys).size).toBe(2);
});

test('without ranked roles, a private channel has its own role, and channels store positions', async () => {
  await device.foundWithoutRanks();
  const [a, b, c] = [
    await create('a'),
    await create('b'),
    await create('c', { isPrivate: true, accessRoleName: 'Crew' }),
  ];
  const { channels: folded, roster } = await device.state();
  expect(roster.roles).toMatchObject([{ name: 'Crew', scope: { kind: 'channel', channelId: c }, permissions: 0n }]);
  expect(folded.get(c)).toMatchObject({ name: 'c', isPrivate: true });
  const access = device.access();
  await expect(privatiseChannel(access, { channelIdHex: a })).rejects.toThrow('ranked roles');
  await arrangeChannels(
    access,
    [c, b, a].map((idHex, position) => ({ idHex, position })),
  );
  await nameCategory(access, { channelIds: [b], name: 'Quay' });
  const positions = (await channels()).map(({ category, name, position }) => [name, position, category]);
  expect(positions).toEqual([
    ['c', 0, undefined],
    ['b', 1, 'Quay'],
    ['a', 2, undefined],
  ]);
});

test('a detached repository stays in the list as detached', async () => {
  const channelIdHex = await create('code');
  const address = `30617:${member.pubkey}:harbour`;
  const repository = { channelIdHex, address, relayHints: ['wss://git.example'] };
  await attachRepository(device.access(), repository);
  const { version } = (await device.state()).heads.get(channelIdHex)!;
  await attachRepository(device.access(), repository);
  expect((await device.state()).heads.get(channelIdHex)!.version).toBe(version);
  await detachRepository(device.access(), repository);
  const { custom } = (await device.state()).channels.get(channelIdHex)!.metadata;
  expect(custom).toMatchObject({ 'sarvik.git': { repositories: [{ address, detachedAt: expect.any(Number) }] } });
});

test('a topic cannot become a subtopic of itself', async () => {
  const [sea, tides] = [await create('sea'), await create('tides')];
  const access = device.access();
  await updateTopic(access, {
    channelIdHex: tides,
    name: 'tides',
    details: { parentId: sea, names: { de: 'Gezeiten' } },
  });
  await expect(updateTopic(access, { channelIdHex: sea, name: 'sea', details: { parentId: tides } })).rejects.toThrow(
    'outside this topic',
  );
  await updateTopic(access, { channelIdHex: tides, name: 'ebb', details: { description: 'When to sail' } });
  // By a user who had opened the editor before those changes.
  await updateTopic(access, { channelIdHex: tides, details: { names: { fr: 'Marées' } } });
  expect((await device.state()).channels.get(tides)?.metadata).toMatchObject({
    name: 'ebb',
    topic: 'When to sail',
    custom: { 'app.ostrel.topic': { parentId: sea, names: { de: 'Gezeiten', fr: 'Marées' } } },
  });
  await deleteChannel(access, { channelIdHex: tides });
  await expect(updateTopic(access, { channelIdHex: tides, name: 'flow', details: {} })).rejects.toThrow('was deleted');
  await expect(deleteChannel(access, { channelIdHex: MAIN_CHANNEL_ID })).rejects.toThrow('cannot be deleted');
});
