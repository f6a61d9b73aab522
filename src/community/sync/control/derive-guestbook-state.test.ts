import { expect, test } from 'vitest';
import { publicKeyOf } from '#src/core/relay/signature-engine.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import {
  buildJoinRumor,
  buildKickRumor,
  buildLeaveRumor,
  buildSnapshotRumors,
} from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { heldGuestbookStreamKeys } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { ControlState, PlainRumor, StreamRumor } from '#src/community/protocol/types.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { withNewRoot } from '../rekey/with-new-root.ts';
import { deriveGuestbookState } from './derive-guestbook-state.ts';

const [owner, ...members] = Array.from({ length: 6 }, () => publicKeyOf(randomKey32())) as [Pubkey, ...Pubkey[]];
const { community: founded } = freshCommunity('Harbour', owner, []);
const community = withNewRoot(founded, { epoch: 1n, key: randomKey32(), refounder: owner }, 1_000);
const addresses = heldGuestbookStreamKeys(community).map(({ pk }) => pk);
const NOW = 5_000_000;

/** A fixed seed, so that every run is the same. */
let seed = 7;
const pick = <Item>(items: readonly Item[]): Item => {
  seed = (seed * 48_271) % 2_147_483_647;
  return items[seed % items.length]!;
};

function somethingNew(at: number): PlainRumor {
  const ms = 1_000_000 + pick([at, at * 3, 40 - at]) * 1_000;
  const [author, member] = [pick([owner, ...members]), pick(members)];
  const builders: readonly (() => StreamRumor)[] = [
    () => buildJoinRumor(member, ms),
    () => buildJoinRumor(member, ms),
    () => buildLeaveRumor(member, ms),
    () => buildKickRumor(author, member, ms),
    () => buildSnapshotRumors(owner, [author, member], 'ab'.repeat(32), ms)[0]!,
  ];
  const { created_at, id, pubkey, ...rumor } = pick(builders)();
  return { ...rumor, rumorId: id, author: pubkey, createdAt: created_at, ms, streamPk: pick(addresses) };
}

test('an incremental guestbook state equals one derived from all entries', () => {
  let rumors: readonly PlainRumor[] = [];
  let state: ControlState = controlStateWith({ ownerHex: owner });
  for (let at = 0; at < 300; at++) {
    // Now and then everything is read from the store again.
    if (at % 50 === 0) rumors = [];
    if (at % 7 === 0) state = { ...state, banned: new Set(at % 2 === 0 ? [] : [pick(members)]) };
    else if (at % 3 === 0) state = { ...state };
    else rumors = [somethingNew(at % 50), ...rumors];
    const next = deriveGuestbookState(community, rumors, state, undefined, NOW + at);
    const elsewhere = { ...community, idHex: String(at) as CommunityId };
    const whole = deriveGuestbookState(elsewhere, structuredClone(rumors), state, undefined, NOW + at);
    const factsOf = ({ coalesced, given, history, refound }: typeof next) => [coalesced, given, history, refound];
    expect(factsOf(next)).toEqual(factsOf(whole));
  }
});

test('the map of known members keeps its identity until a member is added', () => {
  const entryOf = ({ created_at, id, pubkey, ...rumor }: StreamRumor): PlainRumor => {
    return { ...rumor, rumorId: id, author: pubkey, createdAt: created_at, ms: NOW, streamPk: addresses[0]! };
  };
  const [ann, ben] = members as [Pubkey, Pubkey];
  const list = entryOf(buildSnapshotRumors(owner, [owner, ann], 'ab'.repeat(32), NOW)[0]!);
  const givenAfter = (rumors: readonly PlainRumor[]) =>
    deriveGuestbookState(community, rumors, controlStateWith({ ownerHex: owner }), undefined, NOW).given;
  const first = givenAfter([list]);
  const returned = entryOf(buildJoinRumor(ann, NOW));
  expect(givenAfter([returned, list])).toBe(first);
  expect(givenAfter([entryOf(buildJoinRumor(ben, NOW)), returned, list])?.has(ben)).toBe(true);
});
