import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { DEFAULT_APP_CONFIG } from '#src/core/config/app-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { foldControlFromStore } from '../control/fold-control.ts';
import { findGoneRooms, withoutGoneRooms } from './gone-rooms.ts';
import { joinMaterialFromCommunity } from './join-material.ts';

test('withoutGoneRooms removes settings only of deleted channels and of communities that were left', async () => {
  const { community } = freshCommunity('Tavern', 'a'.repeat(64) as Pubkey, ['wss://relay.example']);
  const { idHex } = community;
  const [deleted, unknown, left, kicked, other] = ['1', '2', '3', '4', '5'].map((digit) => digit.repeat(64)) as [
    string,
    string,
    string,
    string,
    string,
  ];
  const state = await foldControlFromStore(community);
  await writeFolded(foldStateKey(idHex), { ...state, channels: new Map([[deleted, { deleted: true, metadata: {} }]]) });
  const list = {
    entries: [{ community_id: idHex, current: joinMaterialFromCommunity(community), added_at: 1 }],
    tombstones: [
      { community_id: left, removed_at: 1 },
      { community_id: kicked, removed_at: 1, removed_by: 'kick' },
    ] as const,
  };
  const level = 'nothing' as const;
  const kept = {
    ...DEFAULT_APP_CONFIG,
    notifLevels: { [`t2:${idHex}::${unknown}`]: level, [`t2:${other}`]: level, [`dm:${left}`]: level },
    mutedCommunities: [`t2:${kicked}`, 'wss://groups.example'],
    topicSubscriptions: [`${idHex}:${unknown}`],
  };
  const config = {
    ...kept,
    notifLevels: { [`t2:${idHex}::${deleted}`]: level, ...kept.notifLevels, [`t2:${left}::${other}`]: level },
    mutedCommunities: [`t2:${left}`, ...kept.mutedCommunities],
    topicSubscriptions: [`${idHex}:${deleted}`, ...kept.topicSubscriptions],
  };
  const isGone = await findGoneRooms(list);
  expect(withoutGoneRooms(config, isGone)).toEqual(kept);
  expect(withoutGoneRooms(kept, isGone)).toBe(kept);
});
