import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { beforeEach, expect, type Mock, onTestFinished, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { clearPlaneMark, setPlaneMark } from '#src/community/admin/guestbook/plane-marks.ts';
import { loadGuestbookMembers } from '#src/community/admin/guestbook/guestbook-members.ts';
import { publishGuestbookEntry } from '#src/community/admin/guestbook/publish-guestbook-entry.ts';
import { setMemberRoles } from '#src/community/admin/roles/edits/member-roles.ts';
import {
  activateRankedRoles,
  createRole,
  setEveryone,
  setOverwrite,
} from '#src/community/admin/roles/edits/ranked-edits.ts';
import { addEditionBinding } from '#src/community/protocol/editions/build-control-edition.ts';
import {
  buildBanListEdition,
  buildChannelEdition,
  buildInviteLinksEdition,
} from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { readGuestbookPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { banListEntityId, editionBindingKey, inviteLinksEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32, randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, PERMISSIONS as P } from '#src/community/protocol/roster/permissions.ts';
import type { Hex64, StreamRumor } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { foldControlFromStore } from '#src/community/sync/control/fold-control.ts';
import { openOwnerDevice, type OwnerDevice } from '#src/community/sync/control/owner-device.fixture.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { addReadCutPending, getReadCutPending } from '#src/community/sync/rekey/read-cut-records.ts';
import { banMembers, type BanPhase, unbanMember } from './ban-members.ts';
import { kickMembers } from './kick-members.ts';
import type { KeyChanges, ModerationAccess } from './moderation-access.ts';
import { resumeBanRotation, rotateKeys } from './rotate-keys.ts';

type Member = ReturnType<typeof newMember>;
const [owner, mod, guard, ana, ben] = Array.from({ length: 5 }, newMember) as [Member, Member, Member, Member, Member];

let device: OwnerDevice;
let roles: { readonly mod: Hex64; readonly guard: Hex64 };
let refound: Mock<NonNullable<KeyChanges['refound']>>;
let rekeyChannel: Mock<NonNullable<KeyChanges['rekeyChannel']>>;

function accessOf({ pubkey, sk }: Member, more: Partial<ModerationAccess> = {}): ModerationAccess {
  return {
    pool: device.pool,
    user: { method: 'nsec', pubkey, signer: new SecretKeySigner(sk) },
    community: device.community,
    members: [owner, mod, guard, ana, ben].map((member) => member.pubkey),
    guestbook: { coalesced: new Map(), data: [] },
    keys: { refound, rekeyChannel },
    ...more,
  };
}

const fold = () => foldControlFromStore(device.community);
const publishAs = ({ sk }: Member, edition: StreamRumor) =>
  publishControlEdition(device.pool, device.community, new SecretKeySigner(sk), edition);
const members = async () => loadGuestbookMembers(device.community, await fold());
const pendingOf = ({ pubkey }: Member) => getReadCutPending(pubkey, device.community.idHex);

async function giveInviteLink(member: Member, signer = bytesToHex(randomKey32())): Promise<void> {
  const { id } = device.community;
  const entity = inviteLinksEntityId(id, parseHex32(member.pubkey));
  const fields = nextEditionFields(await fold(), id, member.pubkey, entity);
  await publishAs(member, buildInviteLinksEdition(id, member.pubkey, [signer], fields));
}

/** Writes a complete ban list from another device. The device under test doesn't know of it yet. */
async function banElsewhere({ pubkey, sk }: Member, banned: readonly Pubkey[]): Promise<void> {
  const { community, relays } = device;
  const fields = nextEditionFields(await fold(), community.id, pubkey, banListEntityId(community.id));
  const bound = addEditionBinding(buildBanListEdition(community.id, banned, fields), editionBindingKey(community.id));
  const wrap = await wrapControlEdition(bound, controlWriteKey(community), new SecretKeySigner(sk));
  for (const relay of relays) relay.add(wrap);
}

/** Ranks, from the top: the owner, a moderator who may ban and assign roles, and a guard who may only ban. */
beforeEach(async () => {
  refound = vi.fn<NonNullable<KeyChanges['refound']>>(async () => true);
  rekeyChannel = vi.fn<NonNullable<KeyChanges['rekeyChannel']>>(async () => {});
  device = await openOwnerDevice(owner.pubkey);
  const access = accessOf(owner);
  await activateRankedRoles(access, { everyone: DEFAULT_EVERYONE_PERMISSIONS | P.CREATE_INVITE });
  const fields = { color: 0, name: 'role' };
  roles = {
    mod: await createRole(access, { ...fields, permissions: P.MANAGE_ROLES | P.MANAGE_CHANNELS | P.BAN | P.KICK }),
    guard: await createRole(access, { ...fields, permissions: P.BAN }),
  };
  await setMemberRoles(access, { member: mod.pubkey, change: () => [roles.mod] });
  await setMemberRoles(access, { member: guard.pubkey, change: () => [roles.guard] });
  setPlaneMark(device.community, 'walked');
  return device.close;
});

test('a ban removes roles and changes the keys, and lifting it does not restore the roles', async () => {
  const channel = randomKey32();
  const fields = nextEditionFields(await fold(), device.community.id, mod.pubkey, channel);
  await publishAs(mod, buildChannelEdition(channel, { name: 'pier', private: false }, fields));

  // Only editions that follow this second grant can revoke it.
  await setMemberRoles(accessOf(owner), { member: mod.pubkey, change: () => [roles.mod] });

  const phases: BanPhase[] = [];
  const targets = [mod.pubkey, owner.pubkey, ana.pubkey, mod.pubkey];
  const outcome = await banMembers(accessOf(owner), { targets, onPhase: (phase) => phases.push(phase) });
  const banned = [mod.pubkey, ana.pubkey];
  expect(outcome).toEqual({ rekeyed: true, publicBan: false, banned, skipped: [owner.pubkey] });
  expect(phases).toEqual(['members', 'silence', 'roles', 'rekey']);
  const keep = [owner.pubkey, guard.pubkey, ben.pubkey];
  expect(refound.mock.calls).toMatchObject([[{ keep, exclude: banned }]]);
  expect(pendingOf(owner)).toBeUndefined();

  await unbanMember(accessOf(owner), mod.pubkey);
  const state = await fold();
  expect([[...state.banned], state.roster.grants.map(({ member }) => member)]).toEqual([[ana.pubkey], [guard.pubkey]]);
  expect(state.channels.get(bytesToHex(channel))?.name).toBe('pier');
});

test('banMembers reads the member list first if that has not been read yet', async () => {
  clearPlaneMark(device.community, 'walked');
  expect(await banMembers(accessOf(owner), { targets: [ana.pubkey] })).toMatchObject({ rekeyed: true });
});

test('a ban keeps another moderator’s bans that the device has not received yet', async () => {
  await banElsewhere(mod, [ben.pubkey]);
  await banMembers(accessOf(owner), { targets: [ana.pubkey] });
  expect(new Set((await fold()).banned)).toEqual(new Set([ana.pubkey, ben.pubkey]));
});

test('only higher members can ban or kick, and roles are removed only with the permission for it', async () => {
  const refused: [Member, Member][] = [
    [ben, ana],
    [guard, mod],
    [mod, owner],
    [mod, mod],
  ];
  for (const [actor, { pubkey: target }] of refused) {
    await expect(banMembers(accessOf(actor), { targets: [target] })).rejects.toThrow("don't have permission to ban");
    await expect(kickMembers(accessOf(actor), { targets: [target] })).rejects.toThrow("don't have permission to kick");
    await expect(unbanMember(accessOf(actor), target)).rejects.toThrow("You don't have permission.");
  }
  await expect(rotateKeys(accessOf(ben))).rejects.toThrow('permission to change');
  const painter = await createRole(accessOf(owner), { name: 'painter', color: 0, permissions: 0n });
  await setMemberRoles(accessOf(owner), { member: ana.pubkey, change: () => [painter] });
  await banMembers(accessOf(guard), { targets: [ana.pubkey] });
  expect([...(await fold()).banned]).toEqual([ana.pubkey]);
  await unbanMember(accessOf(guard), ana.pubkey);
  expect((await fold()).roster.grants.map(({ member }) => member)).toContain(ana.pubkey);
});

test('rotateKeys does not wait for the member list once the user has chosen to continue', async () => {
  clearPlaneMark(device.community, 'walked');
  const eva = newMember();
  const join = buildJoinRumor(eva.pubkey, Date.now());
  const stream = currentGuestbookStreamKey(device.community);
  device.relays[0].add(await wrapGuestbookRumor(join, stream, new SecretKeySigner(eva.sk)));
  await readGuestbookPlane(device.pool, device.community);
  for (const relay of device.relays) relay.script({ silent: true });
  await rotateKeys(accessOf(owner, { members: [owner.pubkey] }), { listing: { enough: AbortSignal.abort() } });
  expect(refound.mock.lastCall?.[0]).toMatchObject({ keep: [owner.pubkey, eva.pubkey], onlyKeep: true });
});

test('a ban that failed to change the keys is completed by resumeBanRotation', async () => {
  refound.mockRejectedValueOnce(new Error('no relay'));
  const outcome = await banMembers(accessOf(mod), { targets: [ana.pubkey] });
  expect([outcome.rekeyed, outcome.publicBan]).toEqual([false, false]);
  expect(pendingOf(mod)?.targets).toEqual([ana.pubkey]);
  expect(await resumeBanRotation(accessOf(mod))).toBe('finished');
  expect(refound.mock.lastCall?.[0].exclude).toEqual([ana.pubkey]);
  expect([pendingOf(mod), await resumeBanRotation(accessOf(mod))]).toEqual([undefined, 'none']);
});

test('an unfinished ban that another moderator has lifted does not change the keys', async () => {
  refound.mockRejectedValueOnce(new Error('no relay'));
  await banMembers(accessOf(mod), { targets: [ana.pubkey] });
  await banElsewhere(owner, []);
  expect([await resumeBanRotation(accessOf(mod)), pendingOf(mod)]).toEqual(['none', undefined]);
  expect(refound).toHaveBeenCalledOnce();
});

test('members who join after a ban has begun do not get the new keys', async () => {
  const joinAs = ({ pubkey, sk }: Member) =>
    publishGuestbookEntry(device.pool, device.community, accessOf({ pubkey, sk }).user, { type: 'join' });
  await joinAs(ben);
  refound.mockImplementationOnce(async () => {
    await joinAs(newMember());
    throw new Error('no relay');
  });
  const access = accessOf(owner, { members: [owner.pubkey, ana.pubkey] });
  await banMembers(access, { targets: [ana.pubkey] });
  await joinAs(newMember());
  const { members: joined } = accessOf(owner, { members: [...(await members())] });
  refound.mockRejectedValueOnce(new Error('no relay'));
  await banMembers({ ...access, members: joined }, { targets: [guard.pubkey] });
  await resumeBanRotation(access);
  const kept = refound.mock.calls.map(([{ keep, onlyKeep }]) => ({ keep, onlyKeep }));
  expect(kept).toEqual(Array(3).fill({ keep: [owner.pubkey, ben.pubkey], onlyKeep: true }));
});

test('a member who joins after an unfinished ban was lifted gets the next new keys', async () => {
  refound.mockRejectedValueOnce(new Error('no relay'));
  await banMembers(accessOf(mod), { targets: [ana.pubkey] });
  await unbanMember(accessOf(mod), ana.pubkey);
  const late = newMember();
  await publishGuestbookEntry(device.pool, device.community, accessOf(late).user, { type: 'join' });
  await banMembers(accessOf(mod), { targets: [guard.pubkey] });
  expect(refound.mock.lastCall?.[0].keep).toContain(late.pubkey);
});

test.each([
  ['a ban', () => banMembers(accessOf(mod), { targets: [ana.pubkey] })],
  ['a resumed ban', () => resumeBanRotation(accessOf(mod))],
])('a member who is banned while %s changes the keys is excluded by another change', async (_, changeKeys) => {
  refound.mockRejectedValueOnce(new Error('no relay'));
  await banMembers(accessOf(mod), { targets: [ana.pubkey] });
  let next: Promise<unknown> | undefined;
  refound.mockImplementationOnce(async () => {
    next = banMembers(accessOf(mod), { targets: [ben.pubkey] });
    // Immediately, although keys are still being changed.
    await expect.poll(async () => (await fold()).banned.has(ben.pubkey)).toBe(true);
  });
  await changeKeys();
  await next;
  expect(refound.mock.lastCall?.[0].exclude).toEqual([ben.pubkey]);
  expect(pendingOf(mod)).toBeUndefined();
});

test('a ban whose tab closed before any event was sent is completed later', async () => {
  const { pubkey } = guard;
  const targets = [pubkey];
  const keep = [owner.pubkey];
  await addReadCutPending(owner.pubkey, device.community.idHex, { targets, holders: targets, keep, isForced: false });
  expect(await resumeBanRotation(accessOf(owner))).toBe('finished');
  expect(refound.mock.calls).toMatchObject([[{ keep, exclude: targets }]]);
  expect([(await fold()).banned.has(pubkey), pendingOf(owner)]).toEqual([true, undefined]);
  await unbanMember(accessOf(owner), pubkey);
  expect((await fold()).roster.grants.map(({ member }) => member)).not.toContain(pubkey);
});

test('invite links of a banned member do not prevent a change of keys', async () => {
  await giveInviteLink(mod);
  refound.mockRejectedValueOnce(new Error('no relay'));
  await banMembers(accessOf(owner), { targets: [mod.pubkey] });
  expect(await resumeBanRotation(accessOf(owner))).toBe('finished');
  expect((await banMembers(accessOf(owner), { targets: [ana.pubkey] })).rekeyed).toBe(true);
});

test('invite links of a member who can no longer invite do not prevent a change of keys', async () => {
  const access = accessOf(owner);
  await setEveryone(access, { permissions: DEFAULT_EVERYONE_PERMISSIONS });
  const host = await createRole(access, { name: 'host', color: 0, permissions: P.CREATE_INVITE });
  await setMemberRoles(access, { member: ben.pubkey, change: () => [host] });
  await giveInviteLink(ben);
  expect((await banMembers(access, { targets: [ana.pubkey] })).rekeyed).toBe(false);
  await setMemberRoles(access, { member: ben.pubkey, change: () => [] });
  expect((await banMembers(access, { targets: [guard.pubkey] })).rekeyed).toBe(true);
});

test('a ban keeps the keys of the site’s invite link, unless the link’s creator is banned', async () => {
  const door = newMember().pubkey;
  const url = buildInviteLink('https://ostrel.example', door, new Uint8Array(16), []);
  const settings = { OSTREL_APPLY: '', OSTREL_INVITE_URL: url };
  vi.stubGlobal('ENV', settings);
  onTestFinished(() => void vi.unstubAllGlobals());
  await giveInviteLink(mod, door);
  const ban = async (actor: Member, { pubkey }: Member) =>
    (await banMembers(accessOf(actor), { targets: [pubkey] })).rekeyed;
  expect(await ban(mod, ana)).toBe(false);
  const keep = [owner.pubkey];
  const left = { targets: [ana.pubkey], holders: [], keep, isForced: false };
  await addReadCutPending(mod.pubkey, device.community.idHex, left);
  expect(await resumeBanRotation(accessOf(mod))).toBe('dropped');
  expect(refound).not.toHaveBeenCalled();
  // Where people have to apply, nobody can join through the link.
  settings.OSTREL_APPLY = 'naddr1';
  expect(await ban(mod, ben)).toBe(true);
  settings.OSTREL_APPLY = '';
  expect(await ban(owner, mod)).toBe(true);
});

test('a ban that all relays refuse does not change the keys', async () => {
  for (const relay of device.relays) relay.script({ refuseEvents: 'blocked: no' });
  await expect(banMembers(accessOf(mod), { targets: [ana.pubkey] })).rejects.toThrow('blocked: no');
  expect(await resumeBanRotation(accessOf(mod))).toBe('none');
  expect(refound).not.toHaveBeenCalled();
});

test('while others have invite links, only private channels get new keys without forceRotate', async () => {
  const [held, other] = [randomKey32(), randomKey32()];
  const ids = [held, other].map((id) => bytesToHex(id) as ChannelId) as [ChannelId, ChannelId];
  const key = { id: held, key: randomKey32(), epoch: 0n, name: 'vault', priors: [] };
  const community = { ...device.community, privateChannels: [key] };
  for (const id of [held, other]) {
    const fields = nextEditionFields(await fold(), community.id, owner.pubkey, id);
    await publishAs(owner, buildChannelEdition(id, { name: 'vault', private: true }, fields));
  }
  const both = { ...community, privateChannels: [key, { ...key, id: other }] };
  for (const scope of ids) {
    const target = { kind: 'member', id: ana.pubkey } as const;
    await setOverwrite(accessOf(owner, { community: both }), { scope, target, allow: P.VIEW_CHANNEL, deny: 0n });
  }
  await giveInviteLink(ben);
  const access = accessOf(owner, { community });
  const outcome = await banMembers(access, { targets: [ana.pubkey] });
  expect([outcome.publicBan, outcome.rekeyed, refound.mock.calls.length, pendingOf(owner)]).toEqual([
    true,
    false,
    0,
    undefined,
  ]);
  const cut = { channelIdHex: ids[0], keepRecipients: [owner.pubkey], removedTargets: [ana.pubkey], forBan: true };
  expect(rekeyChannel).toHaveBeenCalledExactlyOnceWith(cut);

  refound.mockRejectedValueOnce(new Error('no relay'));
  await banMembers(access, { targets: [guard.pubkey], forceRotate: true });
  expect(await resumeBanRotation(access)).toBe('finished');
});

test('banMembers writes nothing if the keys have to change but cannot', async () => {
  const sent = device.relays[0].events.length;
  const targets = [ana.pubkey];
  const ban = (access: ModerationAccess) => banMembers(access, { targets });
  await expect(ban(accessOf(owner, { keys: {} }))).rejects.toThrow("way of signing in can't do");
  clearPlaneMark(device.community, 'walked');
  for (const relay of device.relays) relay.script({ down: true });
  await expect(ban(accessOf(owner))).rejects.toThrow('Still reading');
  expect([device.relays[0].events.length, pendingOf(owner)]).toEqual([sent, undefined]);
});

test('a kick does not wait for a silent relay', async () => {
  const deadlines = vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => new AbortController().signal);
  onTestFinished(() => deadlines.mockRestore());
  device.relays[1].script({ silent: true });
  const { kicked } = await kickMembers(accessOf(owner), { targets: [ana.pubkey] });
  expect(kicked).toEqual([ana.pubkey]);
});

test('kickMembers removes membership and roles, and reports members who failed or were skipped', async () => {
  for (const member of [ana, ben, guard])
    await publishGuestbookEntry(device.pool, device.community, accessOf(member).user, { type: 'join' });
  expect((await members()).size).toBe(3);
  const access = accessOf(mod);
  const signer = new SecretKeySigner(mod.sk);
  const sign = vi.spyOn(signer, 'signEvent').mockRejectedValueOnce(new Error('Refused.'));
  const progress: number[] = [];
  const outcome = await kickMembers(
    { ...access, user: { ...access.user, signer } },
    {
      targets: [ana, ben, guard, owner].map(({ pubkey }): Pubkey => pubkey),
      onProgress: (done) => progress.push(done),
    },
  );
  sign.mockRestore();
  expect(outcome).toEqual({
    kicked: [ben.pubkey, guard.pubkey],
    failed: [{ target: ana.pubkey, message: 'Refused.' }],
    skipped: [owner.pubkey],
  });
  expect([progress, [...(await members())]]).toEqual([[1, 2, 3], [ana.pubkey]]);
  expect((await fold()).roster.grants.map(({ member }) => member)).toEqual([mod.pubkey]);
});
