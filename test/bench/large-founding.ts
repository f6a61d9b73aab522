// A community with 1,000 members and 100 channels, 20 of them private, and the owner's page.
import { bytesToHex } from '@noble/hashes/utils.js';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import {
  editionBindingKey,
  everyoneEntityId,
  grantEntityId,
  overwriteEntityId,
} from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32, randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import { serializeGrant } from '#src/community/protocol/roster/grant-content.ts';
import { serializeOverwrite } from '#src/community/protocol/roster/overwrite-content.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { rankKeyBetween } from '#src/community/protocol/roster/reassign-rank-keys.ts';
import { serializeEveryone, serializeRoleV2 } from '#src/community/protocol/roster/role-content.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { startTestRelay } from '../network/relay.ts';
import { serveBrowserPage } from './browser-page.ts';
import type { RefoundPage } from './refound-page.ts';

/**
 * Builds a community in memory, writes its control editions and guestbook joins straight to two
 * local relays, then hands the same keys to a browser page that can refound it. The order counts:
 * the relays hold all these events before the page opens, and `openFounder` finishes before the
 * function is returned. Each wrap goes to both relays, so either one has the full state. The owner
 * signs the control editions, while each join is signed with the member's own key.
 */
const MEMBERS = 1_000;
const CHANNELS = 100;
const PRIVATE_CHANNELS = 20;
/** The number of members who can see the private channels. */
const CREW = 200;

/** Each call of the returned function refounds the community in the page. */
export async function openLargeFounding(): Promise<RefoundPage['refound']> {
  // The setup adds 2 role, 200 grant, 100 channel, 20 overwrite and 1,000 join events to each
  // relay. These 1,322 stay well below `maxEvents`, also when the refoundings add theirs on top a
  // few times.
  const relays = [await startTestRelay({ maxEvents: 5_000 }), await startTestRelay({ maxEvents: 5_000 })];
  const urls = relays.map(({ url }) => url);
  const owner = newMember();
  const signer = new SecretKeySigner(owner.sk);
  const members = Array.from({ length: MEMBERS }, newMember);
  const channelIds = Array.from({ length: CHANNELS }, randomKey32);
  const community = {
    ...freshCommunity('Harbour', owner.pubkey, urls).community,
    privateChannels: channelIds
      .slice(0, PRIVATE_CHANNELS)
      .map((id) => ({ id, key: randomKey32(), epoch: 0n, name: '', priors: [] })),
  };

  const { id } = community;
  // Adds one edition to both relays. Version 1 fits because each entity is written once here: the
  // ids differ for the two roles, each grant, each channel and each overwrite.
  const write = async (vsk: string, entityId: Uint8Array, content: string) => {
    const head = { vsk, entityId, content, binding: editionBindingKey(id), actorPubkey: owner.pubkey };
    const wrap = await wrapControlEdition(
      buildControlEditionRumor({ ...head, version: 1, createdAtSecs: nowSeconds() }),
      controlWriteKey(community),
      signer,
    );
    for (const relay of relays) relay.add(wrap);
  };
  const roleId = randomKey32();
  // The role carries no permissions itself. Its holders get to see a private channel through the
  // overwrite written for that channel below.
  const role = { roleId: bytesToHex(roleId), name: 'Crew', permissions: 0n, rank: rankKeyBetween()!, color: 0 };
  await write(EDITION.role, everyoneEntityId(id), serializeEveryone(DEFAULT_EVERYONE_PERMISSIONS));
  await write(EDITION.role, roleId, serializeRoleV2(role));
  for (const { pubkey } of members.slice(0, CREW)) {
    const grant = serializeGrant({ member: pubkey, roleIds: [role.roleId] });
    await write(EDITION.grant, grantEntityId(id, parseHex32(pubkey)), grant);
  }
  for (const [index, channelId] of channelIds.entries()) {
    // The first 20 ids are also the ones that got a key in `community.privateChannels`. Both
    // places have to pick the same channels, or an edition would call a channel private for which
    // the owner's material has no key.
    const isPrivate = index < PRIVATE_CHANNELS;
    await write(EDITION.channel, channelId, JSON.stringify({ name: `channel ${index}`, private: isPrivate }));
    if (!isPrivate) continue;
    const target = { kind: 'role', id: role.roleId } as const;
    const overwrite = { scope: bytesToHex(channelId), target, allow: PERMISSIONS.VIEW_CHANNEL, deny: 0n };
    await write(EDITION.overwrite, overwriteEntityId(id, overwrite), serializeOverwrite(overwrite));
  }
  for (const { pubkey, sk } of members) {
    const join = buildJoinRumor(pubkey, nowMs());
    const wrap = await wrapGuestbookRumor(join, currentGuestbookStreamKey(community), new SecretKeySigner(sk));
    for (const relay of relays) relay.add(wrap);
  }

  const page = await (await serveBrowserPage('test/bench/refound-page.ts'))('');
  // The page sets `openFounder` on its global object when its script runs, which may be after the
  // page has opened. Calling it earlier would fail.
  await page.waitForFunction(() => 'openFounder' in globalThis);
  const material = joinMaterialFromCommunity(community, { relays: urls });
  // The secret key crosses into the page as a plain array of numbers, the type that `openFounder`
  // declares, and becomes a `Uint8Array` again there.
  await page.evaluate(
    ([current, pubkey, sk]) => (globalThis as unknown as RefoundPage).openFounder(current, pubkey, sk),
    [material, owner.pubkey, [...owner.sk]] as const,
  );
  // The device stays in the page between calls, so repeated calls work on the same object instead
  // of starting from the material again.
  return () => page.evaluate(() => (globalThis as unknown as RefoundPage).refound());
}
