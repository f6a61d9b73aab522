import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { idOf, keyOf } from '#src/community/protocol/editions/community.fixture.ts';
import { controlSnapshotHints } from '#src/community/protocol/editions/snapshot-hints.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { EditionFloor } from '#src/community/protocol/types.ts';
import { newMember } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import {
  controlFloorsFor,
  controlHintsOf,
  controlHintsReady,
  rememberFold,
  resetControlCaches,
} from './control-memory.ts';
import { parseHints, writeHints } from './folding/hints-text.ts';

const { community } = freshCommunity('Harbour', newMember().pubkey, []);

test('control hints survive a reload, except metadata that imitates an encoded bigint', async () => {
  const channelIdHex = idOf('c') as ChannelId;
  const metadata = { name: 'keys', private: true, odd: { $big: 'z' } };
  const sealed = { epoch: 2n ** 63n, sealed: 'x' };
  const channel = { channelIdHex, name: 'keys', isPrivate: true, deleted: false, metadata, sealed };
  const roster = { roles: [], grants: [], everyone: 5n };
  const state = controlStateWith({
    ownerHex: keyOf('0'),
    roster,
    banned: new Set([keyOf('b')]),
    channels: new Map([[channelIdHex, channel]]),
  });
  await controlHintsReady();
  rememberFold(community.idHex, new Map(), state.heads, writeHints(controlSnapshotHints(state)!));
  await getLocalDb().kv.get('turn');
  resetControlCaches();
  resetKvPrefixMaps();
  await controlHintsReady();
  expect(parseHints(controlHintsOf(community.idHex)!)).toMatchObject({
    everyone: 5n,
    banned: new Set([keyOf('b')]),
    channels: [{ ...channel, metadata: { name: 'keys', private: true } }],
  });
});

const floor = (version: bigint, vsk: string, more: Partial<EditionFloor> = {}): EditionFloor => ({
  version,
  hash: new Uint8Array(32),
  vsk,
  ...more,
});

test.each<[string, EditionFloor | undefined, EditionFloor, boolean]>([
  ['stores the first head as the floor', undefined, floor(1n, '2'), true],
  ['replaces the floor with a newer head', floor(1n, '2'), floor(2n, '2'), true],
  ['keeps the floor if the head is older', floor(2n, '2'), floor(1n, '2'), false],
  ['replaces the floor with an older head that was rebased', floor(2n, '2'), floor(1n, '2', { rebased: true }), true],
  ['replaces a floor of another type with a role', floor(9n, '2'), floor(1n, '13'), true],
  ['keeps a role if the head has another type', floor(1n, '13'), floor(9n, '2'), false],
])('rememberFold %s', (_, known, head, replaces) => {
  const floors = new Map(known && [[idOf('e'), known]]);
  rememberFold(community.idHex, floors, new Map([[idOf('e'), head]]), undefined);
  expect(floors.get(idOf('e'))).toBe(replaces ? head : known);
});

test('controlFloorsFor starts empty for a new root, and ignores a caller with the old root', () => {
  const renewed = { ...community, rootEpoch: 1n };
  controlFloorsFor(community).set(idOf('e'), floor(1n, '2'));
  const floors = controlFloorsFor(renewed);
  expect([floors.size, controlFloorsFor(community).size]).toEqual([0, 0]);
  expect(controlFloorsFor(renewed)).toBe(floors);
});
