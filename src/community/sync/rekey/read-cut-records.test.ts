import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import {
  addReadCutPending,
  getReadCutPending,
  latestReadCut,
  noteBanStep,
  noteReadCut,
  settleWhoStays,
} from './read-cut-records.ts';

test('pending exclusions survive a restart until they are completed', async () => {
  const [me, ana, ben, eva] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64) as Pubkey) as [Pubkey, ...Pubkey[]];
  const community = 'e'.repeat(64) as CommunityId;
  const keep = [me, ben!, eva!];
  await addReadCutPending(me, community, { targets: [ana!], holders: [ana!], keep, isForced: false });
  await noteBanStep(me, community, 'unlisted', [ana!]);
  await settleWhoStays(me, community, [me]);
  const fay = 'f'.repeat(64) as Pubkey;
  await addReadCutPending(me, community, { targets: [ben!], holders: [], keep: [...keep, fay], isForced: true });
  resetKvPrefixMaps();
  const left = {
    targets: [ana, ben],
    unlisted: [ben],
    holders: [ana],
    keep: [me, eva],
    isSettled: true,
    isForced: true,
  };
  expect(await latestReadCut(me, community)).toEqual(left);
  await noteReadCut(me, community, [ana!]);
  expect(getReadCutPending(me, community)).toEqual({ ...left, targets: [ben], holders: [] });
  await noteReadCut(me, community, [ben!]);
  expect(getReadCutPending(me, community)).toBeUndefined();
});

test('a ban interrupted while the member list was read is still pending 12 hours later', async () => {
  const [me, ana] = ['a', 'b'].map((digit) => digit.repeat(64) as Pubkey) as [Pubkey, Pubkey];
  const community = 'd'.repeat(64) as CommunityId;
  await addReadCutPending(me, community, { targets: [ana], holders: [], keep: [me], isForced: false });
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 12 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  expect(getReadCutPending(me, community)?.unlisted).toEqual([ana]);
});
