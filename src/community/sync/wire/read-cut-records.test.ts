import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import { addReadCutPending, clearReadCutPending, getReadCutPending, readCutPendingReady } from './read-cut-records.ts';

test('who is still to be cut out is known after a restart, until it is done', async () => {
  const [me, ana, ben, eva] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64) as Pubkey) as [Pubkey, ...Pubkey[]];
  const community = 'e'.repeat(64) as CommunityId;
  await addReadCutPending(me, community, ana!, [me, ben!, eva!]);
  await addReadCutPending(me, community, ben!, [me, ben!, eva!], true);
  resetKvPrefixMaps();
  await readCutPendingReady();
  expect(getReadCutPending(me, community)).toEqual({ targets: [ana, ben], keep: [me, eva], isForced: true });
  clearReadCutPending(me, community);
  expect(getReadCutPending(me, community)).toBeUndefined();
});
