/*
 * Runs changes of a private channel's key between several member devices that share one community
 * and its relays. Each test opens a new community, lets some devices change keys, roles or bans
 * while others stay behind, and then has the late devices follow. The outcome is mostly judged by
 * which texts a device can read, since a text is readable only with the key it was written under.
 * The order of the awaited calls is the scenario itself: a device that hasn't followed yet still
 * works from its old state.
 */
import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { mintedKey } from '#src/core/names/kv-prefixes.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { encodeFolded } from '#src/core/store/folded-json.ts';
import { wrapEpochKey } from '#src/community/protocol/blobs/key-blobs.ts';
import { buildRekeyRumors } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { epochKeyCommitment, grantEntityId, tenureEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { serializeGrant } from '#src/community/protocol/roster/grant-content.ts';
import { MANAGER_PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { serializeTenure } from '#src/community/protocol/roster/tenure-content.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { controlWriteKey } from '../control/wrap-control-edition.ts';
import { encryptForMembers } from './encrypt-for-members.ts';
import type { KeyDevice } from './key-device.fixture.ts';
import { type KeyCommunity, openKeyCommunity } from './key-community.fixture.ts';
import { sendKeyRumor } from './send-key-rumor.ts';

let harbour: KeyCommunity;
// The tests count on the channel key starting at epoch 0, for example when they build commitments
// with `0n`, so no community may be carried over from one test to the next.
beforeEach(async () => {
  harbour = await openKeyCommunity();
});
afterEach(() => harbour.close());

test('a member who received the key of an interrupted attempt can still be excluded', async () => {
  const { backRoom, deviceOf, members } = harbour;
  const [mod, alice, eve] = [await deviceOf('mod'), await deviceOf('alice'), await deviceOf('eve')];
  const cut = (removed: keyof typeof members, keep: readonly (keyof typeof members)[]) =>
    mod.rekeyChannel({
      channelIdHex: backRoom,
      keepRecipients: keep.map((name) => members[name].pubkey),
      removedTargets: [members[removed].pubkey],
    });
  // The announcement reaches the relays, but the device goes offline before its own list has the key.
  mod.actLimit = mod.actCount + 3;
  // Eve is a recipient here, so she may already hold the key of epoch 1 when the next call
  // excludes her.
  await cut('bob', ['owner', 'alice', 'eve']);
  await mod.reload();
  await cut('eve', ['owner', 'alice']);

  await mod.say(backRoom, 'without eve');
  await alice.follow();
  await eve.follow();
  // Eve has followed too, so her empty result doesn't come from a device that is merely behind.
  expect(await alice.read(backRoom)).toEqual(['without eve']);
  expect(await eve.read(backRoom)).toEqual([]);
  // The interrupted attempt used up epoch 1. Completing only that one would leave eve with the
  // current key, so the channel has to end at epoch 2.
  expect(mod.community.privateChannels[0]?.epoch).toBe(2n);
});

test('two concurrent changes of a channel key end with one key, and the channel keeps its settings', async () => {
  const { backRoom, community, deviceOf, members } = harbour;
  const [mod, owner, alice] = [await deviceOf('mod'), await deviceOf('owner'), await deviceOf('alice')];
  const settings = { name: 'back room', private: true, topic: 'tides' };
  await (await deviceOf('otherMod')).write(EDITION.channel, parseHex32(backRoom), JSON.stringify(settings));
  // The author of the settings has no roles from here on. The topic checked at the end therefore
  // depends on the tenure that keeps this earlier decision in force.
  await retire(owner, members.otherMod.pubkey);
  // Of two competing keys, the one that sorts first wins; of two seals, the owner's.
  const commitment = bytesToHex(epochKeyCommitment(0n, community.privateChannels[0]!.key));
  // 31 zero bytes followed by a 1, which sorts before practically any random key. The moderator
  // thus has the winning key while the owner has the winning seal, so the two rules point to
  // different devices.
  const firstKey = encodeFolded(new Uint8Array(32).fill(1, 31));
  await mod.access.secrets.set(mintedKey(community.idHex, backRoom, 1n, commitment), firstKey);
  const request = {
    channelIdHex: backRoom,
    keepRecipients: [members.owner, members.mod, members.alice].map(({ pubkey }) => pubkey),
    removedTargets: [members.eve.pubkey],
  };
  // Both start from epoch 0 and so compete for epoch 1. Run one after the other, the second call
  // could already see the first one's result.
  await Promise.all([mod.rekeyChannel(request), owner.rekeyChannel(request)]);
  for (const device of [mod, owner, alice]) await device.follow();
  // Joined into strings because a `Set` compares byte arrays by identity, and equal keys on three
  // devices would count as three.
  const keys = [mod, owner, alice].map(({ community }) => community.privateChannels[0]?.key.join());
  expect(new Set(keys).size).toBe(1);
  await owner.say(backRoom, 'one key');
  expect(await alice.read(backRoom)).toEqual(['one key']);
  await owner.runDuties();
  const channels = buildCommunityChannelList(alice.community, await alice.state());
  expect(channels.find(({ idHex }) => idHex === backRoom)?.topic).toBe('tides');
});

test.each(['demoted', 'banned'] as const)(
  'a member who was offline accepts a moderator’s channel key although the moderator is now %s',
  async (fate) => {
    const { backRoom, deviceOf, members } = harbour;
    const [owner, mod, alice] = [await deviceOf('owner'), await deviceOf('mod'), await deviceOf('alice')];
    for (const device of [owner, mod, alice]) await device.join();
    const keepRecipients = [members.owner, members.alice].map(({ pubkey }) => pubkey);
    await mod.rekeyChannel({ channelIdHex: backRoom, keepRecipients, removedTargets: [] });
    await owner.follow();
    await owner.say(backRoom, 'before');

    const { pubkey } = members.mod;
    const { id } = owner.community;
    // Unlike `retire`, neither branch writes a tenure, so the test itself adds nothing that keeps
    // the moderator's earlier decisions in force.
    if (fate === 'banned') await owner.ban(pubkey);
    else
      await owner.write(
        EDITION.grant,
        grantEntityId(id, parseHex32(pubkey)),
        serializeGrant({ member: pubkey, roleIds: [] }),
      );
    await owner.runDuties();
    await owner.say(backRoom, 'since');
    await alice.follow();
    await alice.collectKeys();
    // 'before' was written after the owner took over the moderator's key, so alice can read it
    // only if she accepts that key too.
    expect(await alice.read(backRoom)).toEqual(['before', 'since']);
  },
);

test('a member who was offline for long reads the messages under all channel keys since', async () => {
  const { backRoom, deviceOf, members } = harbour;
  const [owner, mod, alice] = [await deviceOf('owner'), await deviceOf('mod'), await deviceOf('alice')];
  const keepRecipients = [members.owner, members.alice].map(({ pubkey }) => pubkey);
  const request = { channelIdHex: backRoom, keepRecipients, removedTargets: [] };
  await mod.rekeyChannel(request);
  await owner.follow();
  await retire(owner, members.mod.pubkey);
  // The moderator's change leads to epoch 1, and each text is followed by another change: '1' is
  // written under epoch 1, '11' under epoch 11, and the last change leads to epoch 12. Alice has
  // to catch up on all of them at once.
  const said = ['1', '2', '3', '4', '5', '6', '7', '8', '9', '10', '11'];
  for (const text of said) {
    await owner.say(backRoom, text);
    await owner.rekeyChannel(request);
  }
  await alice.follow();
  // Sorted as strings, so '10' and '11' come before '2'. The comparison is about completeness, not
  // about the order of sending.
  expect(await alice.read(backRoom)).toEqual(said.toSorted());
});

test('a banned member with old keys cannot end the history for members who were offline', async () => {
  const { backRoom, community, deviceOf, members } = harbour;
  const [owner, mod, alice, eve] = [
    await deviceOf('owner'),
    await deviceOf('mod'),
    await deviceOf('alice'),
    await deviceOf('eve'),
  ];
  for (const device of [owner, mod, alice, eve]) await device.join();
  await owner.say(backRoom, 'first');
  const keepRecipients = [members.owner, members.alice, members.eve].map(({ pubkey }) => pubkey);
  await mod.rekeyChannel({ channelIdHex: backRoom, keepRecipients, removedTargets: [] });
  await owner.follow();
  await eve.follow();
  await owner.say(backRoom, 'second');
  await owner.ban(members.mod.pubkey, members.eve.pubkey);

  // Sends the right key again, as if its predecessor had been replaced long ago.
  const [first, second] = [community.privateChannels[0]!, eve.community.privateChannels[0]!];
  // The key is the genuine one of epoch 1 and `prevCommit` matches the key of epoch 0, so only the
  // sender and the time differ from the moderator's announcement.
  const { pool, user } = eve.access;
  const plain = wrapEpochKey(second.id, 1n, second.key);
  const blobs = await encryptForMembers(user, [members.alice.pubkey], backRoom, 1n, () => plain);
  const prevCommit = bytesToHex(epochKeyCommitment(0n, first.key));
  const step = { scopeHex: backRoom, newEpoch: 1n, prevEpoch: 0n, prevCommit };
  const place = deriveRekeyPseudonymKey(community.root, second.id, 1n);
  // Sent with two times, one slightly in the future and one five seconds after the start of 1970,
  // so that neither a preference for the newest nor one for the oldest announcement may cut off
  // 'first'.
  for (const rumor of [nowMs() + 2_000, 5_000].flatMap((ms) => buildRekeyRumors(user.pubkey, step, blobs, ms))) {
    await sendKeyRumor(pool, community.relays, user.signer, rumor, place);
  }

  await owner.runDuties();
  await owner.say(backRoom, 'third');
  await alice.follow();
  expect(await alice.read(backRoom)).toEqual(['first', 'second', 'third']);
});

test('a returning member rejects an excluded moderator’s channel keys although relays lost the ban', async () => {
  const { backRoom, community, deviceOf, members, relays } = harbour;
  const [owner, mod, alice] = [await deviceOf('owner'), await deviceOf('mod'), await deviceOf('alice')];
  for (const device of [owner, mod, alice]) await device.join();
  const entriesOn = (relay: (typeof relays)[number]) =>
    relay.events.filter(({ pubkey }) => pubkey === currentControlStreamKey(community).pk);
  // Taken before the ban, so that the difference afterwards yields exactly the events the ban
  // added.
  const before = new Set(entriesOn(relays[0]!).map(({ id }) => id));
  await owner.ban(members.mod.pubkey);
  const bans = entriesOn(relays[0]!).filter(({ id }) => !before.has(id));
  const keepRecipients = [members.owner, members.alice].map(({ pubkey }) => pubkey);
  const request = { channelIdHex: backRoom, keepRecipients, removedTargets: [members.mod.pubkey] };
  await owner.refound({ exclude: [members.mod.pubkey] });
  await owner.rekeyChannel(request);
  await owner.say(backRoom, 'without mod');

  const { pk, sk } = controlWriteKey(community);
  const tags = bans.map(({ id }) => ['e', id]);
  // Signed with the control stream's own key, because a Nostr deletion counts only for events of
  // the same pubkey.
  const deletion = signWithSecretKey({ kind: DELETION_KIND, content: '', tags, created_at: nowSeconds() }, sk, pk);
  for (const relay of relays) relay.add(deletion);
  // The moderator hasn't followed since the ban and continues from the old root, offering alice
  // several keys there.
  for (let count = 0; count < 3; count++) await mod.rekeyChannel({ ...request, removedTargets: [] });

  // Another community has no new keys, which says nothing about this one.
  const quay = freshCommunity('Quay', members.alice.pubkey, community.relays).community;
  // `KeyDevice` is imported only as a type, so the class is taken from an existing instance.
  const elsewhere = new (alice.constructor as typeof KeyDevice)(members.alice, quay);
  expect(await elsewhere.follow()).toBe('current');
  await elsewhere.close();
  // Channel keys are followed until there is nothing more, before `follow`, so alice meets the
  // moderator's keys while still at her old state.
  while (await alice.followChannels());
  await alice.follow();
  expect(await alice.read(backRoom)).toEqual(['without mod']);
}, 60_000);

/** Removes the member's roles. The member's earlier decisions stay in force. */
async function retire(owner: KeyDevice, member: Pubkey): Promise<void> {
  const { headEditions, roster } = await owner.state();
  const decisions = [...headEditions.values()].filter(({ author }) => author === member);
  // The tenure names the member's current head editions by hash, so they are collected before the
  // roles are taken away.
  const heads = decisions.map(({ selfHash }) => bytesToHex(selfHash));
  const tenure = [{ rank: roster.roles[0]!.rank!, permissions: MANAGER_PERMISSIONS, heads }];
  const { id } = owner.community;
  const [memberId, ownerId] = [parseHex32(member), parseHex32(owner.member.pubkey)];
  // Written before the empty grant. The other way round, the member's decisions would for a moment
  // be backed by neither a role nor a tenure.
  await owner.write(EDITION.tenure, tenureEntityId(id, memberId, ownerId), serializeTenure(member, tenure));
  await owner.write(EDITION.grant, grantEntityId(id, memberId), serializeGrant({ member, roleIds: [] }));
}
