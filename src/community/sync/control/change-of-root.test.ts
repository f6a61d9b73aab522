import 'fake-indexeddb/auto';
import { afterEach, expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { grantCitation } from '#src/community/protocol/authority.ts';
import { decodeControlEdition } from '#src/community/protocol/editions/decode-control-edition.ts';
import { addEditionBinding } from '#src/community/protocol/editions/build-control-edition.ts';
import type { EditionFields } from '#src/community/protocol/editions/build-control-edition.ts';
import { buildBanListEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { openedOf } from '#src/community/protocol/editions/opened-of.ts';
import { editionBindingKey } from '#src/community/protocol/keys/entity-ids.ts';
import type { StreamRumor } from '#src/community/protocol/types.ts';
import { type FixtureMember, newMember } from '../channel.fixture.ts';
import { openKeyCommunity } from '../rekey/key-community.fixture.ts';
import { controlWriteKey, wrapControlEdition } from './wrap-control-edition.ts';

afterEach(() => vi.unstubAllGlobals());

test('a ban list that lost to a rival stays ignored by all devices after a change of root', async () => {
  const harbour = await openKeyCommunity();
  const { community, deviceOf, members, relays } = harbour;
  const [owner, alice, newcomer] = [await deviceOf('owner'), await deviceOf('alice'), await deviceOf('bob')];
  for (const device of [owner, alice]) await device.join();
  const state = await owner.state();

  const [banned, spared] = [newMember().pubkey, newMember().pubkey];
  const listOf = ({ pubkey }: FixtureMember, target: typeof banned, fields: Partial<EditionFields>): StreamRumor => {
    const authority = grantCitation(state, community.id, pubkey);
    const own = { version: 1, actorPubkey: pubkey, createdAtSecs: 1, ...(authority && { authority }), ...fields };
    return addEditionBinding(buildBanListEdition(community.id, [target], own), editionBindingKey(community.id));
  };
  const send = async ({ sk }: FixtureMember, rumor: StreamRumor) => {
    const wrap = await wrapControlEdition(rumor, controlWriteKey(community), new SecretKeySigner(sk));
    for (const relay of relays) relay.add(wrap);
  };
  // Of two competing lists, the one by the higher rank wins.
  for (const [member, target] of [
    [members.owner, banned],
    [members.mod, spared],
  ] as const) {
    const first = listOf(member, target, {});
    const { selfHash: prevHash } = decodeControlEdition(openedOf(first));
    await send(member, first);
    await send(member, listOf(member, target, { version: 2, prevHash }));
  }
  expect([...(await alice.state()).banned]).toEqual([banned]);

  await owner.refound({});
  await alice.follow();
  newcomer.enter(owner.community);
  for (const device of [owner, alice, newcomer]) expect([...(await device.state()).banned]).toEqual([banned]);
  await harbour.close();
}, 60_000);
