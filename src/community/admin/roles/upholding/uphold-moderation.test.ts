import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { bytesToHex } from '@noble/hashes/utils.js';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, sleep } from '#src/core/clock.ts';
import { DEFAULT_APP_CONFIG } from '#src/core/config/app-config.ts';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND, DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { authorityTag, grantCitation } from '#src/community/protocol/authority.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { foldControlFromStore } from '#src/community/sync/control/fold-control.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { openOwnerDevice, type OwnerDevice } from '#src/community/sync/control/owner-device.fixture.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { setChannelHistoryContext } from '#src/community/sync/history/channel-contexts.ts';
import { resetScopeCursor } from '#src/community/sync/history/update-scope-cursor.ts';
import { outboxReady } from '#src/community/sync/outbox/channel-outbox.ts';
import { communityStore } from '#src/community/sync/store/community-store.ts';
import { arrangeChannels } from '../../channels/arrange-channels.ts';
import { nameCategory, setChannelCategory } from '../../channels/file-channels.ts';
import { privatiseChannel } from '../../channels/privatise-channel.ts';
import type { CommunityAccess } from '../../community-access.ts';
import { publishGuestbookEntry } from '../../guestbook/publish-guestbook-entry.ts';
import { setMemberRoles } from '../edits/member-roles.ts';
import { activateRankedRoles, createCategory, createRole, setOverwrite } from '../edits/ranked-edits.ts';
import type { EditAccess } from '../edits/run-edit.ts';
import { findRevived } from './find-revived.ts';
import { type ModerationKeeper, registerModerationKeeper, type RevivedCounts } from './uphold-moderation.ts';
import { withGrant } from './with-change.ts';

type Member = ReturnType<typeof newMember>;
const [owner, admin, moderator, ben, eva] = Array.from({ length: 5 }, newMember) as [
  Member,
  Member,
  Member,
  Member,
  Member,
];
const CHANNEL = randomKey32();
const CHANNEL_ID = bytesToHex(CHANNEL) as ChannelId;

let device: OwnerDevice;
let crew: Hex64;

const accessOf = ({ pubkey, sk }: Member): EditAccess => ({
  pool: device.pool,
  user: { method: 'nsec', pubkey, signer: new SecretKeySigner(sk) },
  community: device.community,
});
const state = () => foldControlFromStore(device.community);
const enter = (by: Member, entry: Parameters<typeof publishGuestbookEntry>[3]) =>
  publishGuestbookEntry(device.pool, device.community, accessOf(by).user, entry);

async function write({ pubkey }: Member, kind: number, tags: readonly string[][], content = ''): Promise<EventId> {
  const binding = channelBindingTags(CHANNEL_ID, 0n);
  const rumor = buildStreamRumor({ kind, content, tags: [...binding, ...tags], pubkey, ms: nowMs() });
  await communityStore(device.community.idHex).event(rumor);
  return rumor.id;
}

/** What a change that takes all roles from the moderator would bring back now. */
async function countRevived(): Promise<RevivedCounts> {
  const before = await state();
  const after = withGrant(before, { member: moderator.pubkey, roleIds: [] });
  const change = { community: device.community, me: owner.pubkey, before, after };
  const { kicks, messages, timeouts } = await findRevived(change);
  return { messages: messages.flatMap(({ ids }) => ids).length, kicks: kicks.length, timeouts: timeouts.length };
}

async function answer(choice: Awaited<ReturnType<ModerationKeeper['ask']>>) {
  const ask = vi.fn<ModerationKeeper['ask']>(async () => choice);
  const { community, pool } = device;
  const { user } = accessOf(owner);
  const delivery = { pool, method: 'nsec', renewWrap: async () => undefined, findStreamKey: async () => undefined };
  const sender = { user, community, state: await state(), settings: DEFAULT_APP_CONFIG, localSecret: owner.sk };
  const queryClient = new QueryClient();
  registerModerationKeeper(community.idHex, { ask, sender: { ...sender, queryClient, delivery } as never });
  return ask;
}

beforeEach(async () => {
  device = await openOwnerDevice(owner.pubkey);
  await outboxReady();
  const access = accessOf(owner);
  await activateRankedRoles(access, { everyone: DEFAULT_EVERYONE_PERMISSIONS });
  const permissions = P.MANAGE_MESSAGES | P.KICK | P.MODERATE_MEMBERS;
  const chief = await createRole(access, { name: 'chief', color: 0, permissions });
  crew = await createRole(access, { name: 'crew', color: 0, permissions });
  await setMemberRoles(access, { member: admin.pubkey, change: () => [chief] });
  await setMemberRoles(access, { member: moderator.pubkey, change: () => [crew] });
  const fields = nextEditionFields(await state(), device.community.id, owner.pubkey, CHANNEL);
  const edition = buildChannelEdition(CHANNEL, { name: 'square', private: false }, fields);
  await publishControlEdition(access.pool, access.community, access.user.signer, edition);
  return device.close;
});

/** The moderator deletes `count` messages, kicks one member and times out another. */
async function moderate(count: number): Promise<void> {
  const { id } = device.community;
  const authority = grantCitation(await state(), id, moderator.pubkey)!;
  for (let index = 0; index < count; index++) {
    const message = await write(ben, CHAT_MESSAGE_KIND, [], `${index}`);
    await write(moderator, DELETION_KIND, [['e', message], authorityTag(authority)]);
  }
  const chiefs = await write(admin, CHAT_MESSAGE_KIND, [], 'from above');
  await write(moderator, DELETION_KIND, [['e', chiefs], authorityTag(authority)]);
  for (const member of [ben, eva]) await enter(member, { type: 'join' });
  await enter(moderator, { type: 'kick', target: ben.pubkey, vac: authority });
  const until = Math.floor(nowMs() / 1000) + 3_600;
  await enter(moderator, { type: 'timeout', target: eva.pubkey, until, authority });
}

test.each([
  ['stay removed if the user confirms', 'keep', { messages: 0, kicks: 0, timeouts: 0 }],
  ['return otherwise', 'undo', { messages: 3, kicks: 1, timeouts: 1 }],
] as const)('after a moderator loses the role, items that the moderator removed %s', async (_, choice, left) => {
  await moderate(3);
  const counts = { messages: 3, kicks: 1, timeouts: 1 };
  expect(await countRevived()).toEqual(counts);
  const ask = await answer(choice);
  await setMemberRoles(accessOf(owner), { member: moderator.pubkey, change: () => [] });
  expect(ask).toHaveBeenCalledWith(counts);
  expect((await state()).roster.grants.map(({ member }) => member)).toEqual([admin.pubkey]);
  const before = withGrant(await state(), { member: moderator.pubkey, roleIds: [crew] });
  const after = await state();
  const revived = await findRevived({ community: device.community, me: owner.pubkey, before, after });
  expect(revived.messages.flatMap(({ ids }) => ids).length).toBe(left.messages);
  expect([revived.kicks.length, revived.timeouts.length]).toEqual([left.kicks, left.timeouts]);
});

test('raising a member to a moderator’s rank asks whether the moderator’s actions should stay', async () => {
  await moderate(2);
  const ask = await answer('keep');
  await setMemberRoles(accessOf(owner), { member: eva.pubkey, change: () => [crew] });
  expect(ask).toHaveBeenLastCalledWith({ messages: 0, kicks: 0, timeouts: 1 });
  await setMemberRoles(accessOf(owner), { member: ben.pubkey, change: () => [crew] });
  expect(ask).toHaveBeenLastCalledWith({ messages: 2, kicks: 1, timeouts: 0 });
});

test('a change doesn’t happen if the user closes the question', async () => {
  await moderate(1);
  await answer(undefined);
  const change = setMemberRoles(accessOf(owner), { member: moderator.pubkey, change: () => [] });
  await expect(change).rejects.toThrow('You cancelled this change.');
  expect(await countRevived()).toMatchObject({ messages: 1 });
});

test('a change doesn’t happen if others have changed roles while the question was open', async () => {
  await moderate(1);
  const ask = await answer('undo');
  ask.mockImplementation(async () => {
    await createRole(accessOf(owner), { name: 'new', color: 0, permissions: 0n });
    return 'undo';
  });
  const change = setMemberRoles(accessOf(owner), { member: moderator.pubkey, change: () => [] });
  await expect(change).rejects.toThrow('meanwhile');
  expect(await countRevived()).toMatchObject({ messages: 1 });
});

test('a change waits while the page is still loading the question', async () => {
  await moderate(1);
  const change = setMemberRoles(accessOf(owner), { member: moderator.pubkey, change: () => [] });
  await sleep(500);
  expect(await countRevived()).toMatchObject({ messages: 1 });
  const ask = await answer('keep');
  await change;
  expect(ask).toHaveBeenCalled();
});

test('on a new device, a change waits until the channels have been read', async () => {
  onTestFinished(setChannelHistoryContext(CHANNEL_ID, {} as never));
  const ask = await answer('undo');
  const change = setMemberRoles(accessOf(owner), { member: moderator.pubkey, change: () => [] });
  await sleep(500);
  await moderate(1);
  await resetScopeCursor(CHANNEL_ID, 'read');
  await change;
  expect(ask).toHaveBeenCalledWith({ messages: 1, kicks: 1, timeouts: 1 });
});

test('if two roles are taken from a moderator in quick succession, the user is asked before the last one', async () => {
  const access = accessOf(owner);
  const other = await createRole(access, { name: 'other', color: 0, permissions: P.MANAGE_MESSAGES });
  await setMemberRoles(access, { member: moderator.pubkey, change: () => [crew, other] });
  await moderate(3);
  const ask = await answer('keep');
  const take = (role: Hex64) =>
    setMemberRoles(access, { member: moderator.pubkey, change: (held) => held.filter((id) => id !== role) });
  await Promise.all([take(crew), take(other)]);
  expect(ask.mock.calls.map(([{ messages }]) => messages)).toEqual([0, 3]);
});

test('taking a right in one channel asks about the messages deleted there', async () => {
  const access = accessOf(owner);
  const guides = await createRole(access, { name: 'guides', color: 0, permissions: 0n });
  await setMemberRoles(access, { member: moderator.pubkey, change: () => [guides] });
  const rule = { scope: CHANNEL_ID, target: { kind: 'role', id: guides }, deny: 0n } as const;
  await setOverwrite(access, { ...rule, allow: P.MANAGE_MESSAGES });
  await moderate(2);
  const ask = await answer('keep');
  await setOverwrite(access, { ...rule, allow: P.MANAGE_MESSAGES | P.PRIORITY_SPEAKER });
  expect(ask).not.toHaveBeenCalled();
  await setOverwrite(access, { ...rule, allow: 0n });
  expect(ask).toHaveBeenCalledWith({ messages: 2, kicks: 0, timeouts: 0 });
});

test.each<[string, (access: CommunityAccess) => Promise<unknown>]>([
  ['is made private', (access) => privatiseChannel(access, { channelIdHex: CHANNEL_ID })],
  [
    'is moved to another category',
    (access) => setChannelCategory(access, { channelIdHex: CHANNEL_ID, category: 'attic' }),
  ],
  ['is dragged there', (access) => arrangeChannels(access, [{ idHex: CHANNEL_ID, position: 0, category: 'attic' }])],
  ['gets a new category', (access) => nameCategory(access, { channelIds: [CHANNEL_ID], name: 'cellar' })],
])('if a moderator loses the right because the channel %s, the user is asked first', async (_, change) => {
  const access = { ...accessOf(owner), changeList: async () => {} };
  const guides = await createRole(access, { name: 'guides', color: 0, permissions: 0n });
  await setMemberRoles(access, { member: moderator.pubkey, change: () => [guides] });
  const hall = await createCategory(access, { name: 'hall' });
  await createCategory(access, { name: 'attic' });
  const target = { kind: 'role', id: guides } as const;
  await setOverwrite(access, { scope: hall, target, deny: 0n, allow: P.MANAGE_MESSAGES });
  await setChannelCategory(access, { channelIdHex: CHANNEL_ID, category: hall });
  await moderate(2);
  const { categories, channels, roster } = await state();
  const ask = await answer(undefined);
  await expect(change(access)).rejects.toThrow('You cancelled this change.');
  expect(ask).toHaveBeenCalledWith({ messages: 2, kicks: 0, timeouts: 0 });
  expect(await state()).toMatchObject({ categories, channels, roster });
});

test('items also stay removed if the signer takes longer than the change waits for it', async () => {
  await moderate(3);
  await answer('keep');
  const access = accessOf(owner);
  const { signer } = access.user;
  const sign = signer.signEvent.bind(signer);
  let approve = () => {};
  const approval = new Promise<void>((resolve) => (approve = resolve));
  const slow = vi.spyOn(signer, 'signEvent').mockImplementationOnce((event) => approval.then(() => sign(event)));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const change = setMemberRoles(access, { member: moderator.pubkey, change: () => [] });
  await expect.poll(() => slow).toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(15_000);
  await change;
  approve();
  const deletions = [{ kinds: [DELETION_KIND], authors: [owner.pubkey] }];
  await expect.poll(() => communityStore(device.community.idHex).query(deletions)).toHaveLength(1);
});

test('5,000 deletions are signed again in 13 events', async () => {
  await moderate(5_000);
  await answer('keep');
  await setMemberRoles(accessOf(owner), { member: moderator.pubkey, change: () => [] });
  const own = await communityStore(device.community.idHex).query([{ kinds: [DELETION_KIND], authors: [owner.pubkey] }]);
  expect(own).toHaveLength(13);
}, 60_000);
