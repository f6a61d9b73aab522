import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { overwriteEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { serializeOverwrite } from '#src/community/protocol/roster/overwrite-content.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { PermissionOverwrite } from '#src/community/protocol/types.ts';
import { type KeyCommunity, openKeyCommunity } from '../rekey/key-community.fixture.ts';
import type { KeyDevice } from '../rekey/key-device.fixture.ts';
import { accessStreamOf } from '../rekey/read-access-deliveries.ts';

const { SEND_MESSAGES, VIEW_CHANNEL } = PERMISSIONS;

let harbour: KeyCommunity;
beforeEach(async () => {
  harbour = await openKeyCommunity();
});
afterEach(() => harbour.close());

const permit = (device: KeyDevice, overwrite: PermissionOverwrite): Promise<void> =>
  device.write(EDITION.overwrite, overwriteEntityId(device.community.id, overwrite), serializeOverwrite(overwrite));

test('members receive the key of a private channel with the permission to view it, and lose it again', async () => {
  const { backRoom, deviceOf, members } = harbour;
  const [owner, alice, bob] = [await deviceOf('owner'), await deviceOf('alice'), await deviceOf('bob')];
  for (const device of [owner, alice, bob]) await device.join();
  await owner.say(backRoom, 'before bob');
  const room = { scope: backRoom, target: { kind: 'member', id: members.bob.pubkey } } as const;

  // A permission can name a pubkey that belongs to nobody.
  await permit(owner, {
    scope: backRoom,
    target: { kind: 'member', id: 'f'.repeat(64) },
    allow: VIEW_CHANNEL,
    deny: 0n,
  });
  await permit(owner, { ...room, allow: VIEW_CHANNEL, deny: 0n });
  await alice.state();
  // Every holder of the key passes it on, not only staff who manage the channel. Until one of those has sealed it, it
  // could be any key.
  await alice.runDuties();
  await bob.collectKeys();
  expect(await bob.read(backRoom)).toEqual([]);
  await owner.runDuties();
  await bob.collectKeys();
  expect(await bob.read(backRoom)).toEqual(['before bob']);

  await permit(owner, { ...room, allow: 0n, deny: VIEW_CHANNEL });
  await owner.runDuties();
  await alice.follow();
  await alice.say(backRoom, 'without bob');
  await bob.follow();
  expect(await owner.read(backRoom)).toEqual(['before bob', 'without bob']);
  expect(await bob.read(backRoom)).not.toContain('without bob');

  await permit(owner, { ...room, allow: VIEW_CHANNEL, deny: 0n });
  await owner.runDuties();
  await bob.collectKeys();
  await alice.say(backRoom, 'with bob again');
  expect(await bob.read(backRoom)).toContain('with bob again');
});

test('a member who is added to a private channel gets its key although a slow run in the background has begun', async () => {
  vi.spyOn(Math, 'random').mockReturnValue(0);
  const { backRoom, deviceOf, members } = harbour;
  const [owner, bob] = [await deviceOf('owner'), await deviceOf('bob')];
  for (const device of [owner, bob]) await device.join();
  await owner.say(backRoom, 'before bob');
  const hasBegun = new Promise<void>((resolve) => {
    owner.beforePatientRequest = () => {
      resolve();
      return new Promise(() => {});
    };
  });
  onTestFinished(owner.startDuties());
  await hasBegun;
  // The second change is made while the first is being followed up.
  for (const { pubkey: id } of [members.alice, members.bob]) {
    await permit(owner, { scope: backRoom, target: { kind: 'member', id }, allow: VIEW_CHANNEL, deny: 0n });
  }
  await vi.waitFor(async () => {
    await bob.collectKeys();
    expect(await bob.read(backRoom)).toEqual(['before bob']);
  }, 10_000);
});

test('of many private channels, the one that a member was added to is processed first', async () => {
  const { community, deviceOf, members, relays } = harbour;
  const owner = await deviceOf('owner');
  const rooms = ['one', 'two', 'three'].map((name) => ({ ...community.privateChannels[0]!, id: randomKey32(), name }));
  owner.enter({ ...community, privateChannels: [...community.privateChannels, ...rooms] });
  for (const { id, name } of rooms) await owner.write(EDITION.channel, id, JSON.stringify({ name, private: true }));
  const scopes = owner.community.privateChannels.map(({ id }) => bytesToHex(id) as ChannelId);
  const target = { kind: 'member', id: members.bob.pubkey } as const;
  await permit(owner, { scope: scopes.at(-1)!, target, allow: VIEW_CHANNEL, deny: 0n });
  await owner.runDuties();
  const requests = relays[1]!.received.map((frame) => JSON.stringify(frame));
  const turnOf = (scope: ChannelId) => requests.findIndex((text) => text.includes(accessStreamOf(community, scope).pk));
  expect(scopes.toSorted((a, b) => turnOf(a) - turnOf(b))[0]).toBe(scopes.at(-1));
});

test('a removal from a private channel is followed up without delay although a run ended while it was being signed', async () => {
  const { backRoom, deviceOf, members } = harbour;
  const owner = await deviceOf('owner');
  owner.beforeSigning = async () => {
    owner.beforeSigning = () => {};
    await vi.waitFor(async () => expect((await owner.settleJournal.begin()).from).toBeDefined());
    await owner.runDuties();
    owner.beforePatientRequest = () => new Promise(() => {});
  };
  const target = { kind: 'member', id: members.eve.pubkey } as const;
  await permit(owner, { scope: backRoom, target, allow: 0n, deny: VIEW_CHANNEL });
  void owner.runDuties();
  await vi.waitFor(() => expect(owner.community.privateChannels[0]?.epoch).toBe(1n), 10_000);
});

test('runDuties does not replace a channel key that was already replaced for the same removal', async () => {
  const { backRoom, deviceOf, members } = harbour;
  const owner = await deviceOf('owner');
  const eve = members.eve.pubkey;
  await permit(owner, { scope: backRoom, target: { kind: 'member', id: eve }, allow: 0n, deny: VIEW_CHANNEL });
  const keepRecipients = [members.mod, members.otherMod, members.alice].map(({ pubkey }) => pubkey);
  await owner.rekeyChannel({ channelIdHex: backRoom, keepRecipients, removedTargets: [eve] });
  await owner.runDuties();
  expect(owner.community.privateChannels[0]?.epoch).toBe(1n);
});

test('a wrong channel key from an invite does not make the device reseal the channel’s metadata', async () => {
  const { backRoom, community, deviceOf, members } = harbour;
  const [owner, newcomer] = [await deviceOf('owner'), await deviceOf('otherMod')];
  const keepRecipients = [members.mod, members.otherMod, members.alice, members.eve].map(({ pubkey }) => pubkey);
  await owner.rekeyChannel({ channelIdHex: backRoom, keepRecipients, removedTargets: [] });
  const room = community.privateChannels[0]!;
  newcomer.enter({ ...community, privateChannels: [{ ...room, key: randomKey32(), epoch: 1n }] });
  const sealed = (await owner.state()).heads.get(backRoom);
  await newcomer.runDuties();
  expect((await owner.state()).heads.get(backRoom)).toEqual(sealed);
});

test('only members with the permission to send can write in a restricted channel', async () => {
  const { deviceOf, general, members } = harbour;
  const [owner, alice, bob] = [await deviceOf('owner'), await deviceOf('alice'), await deviceOf('bob')];
  for (const device of [owner, alice, bob]) await device.join();
  await permit(owner, { scope: general, target: { kind: 'everyone' }, allow: 0n, deny: SEND_MESSAGES });
  const target = { kind: 'member', id: members.alice.pubkey } as const;
  await permit(owner, { scope: general, target, allow: SEND_MESSAGES, deny: 0n });
  await owner.runDuties();

  const mayWrite = async (device: KeyDevice) => {
    await device.collectWriterKeys(general);
    return device.canWrite(general);
  };
  expect([await mayWrite(owner), await mayWrite(alice), await mayWrite(bob)]).toEqual([true, true, false]);
  await alice.reload();
  expect(await alice.canWrite(general)).toBe(true);

  await permit(owner, { scope: general, target, allow: 0n, deny: SEND_MESSAGES });
  await owner.runDuties();
  expect([await mayWrite(owner), await mayWrite(alice)]).toEqual([true, false]);
});
