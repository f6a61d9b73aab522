import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { areDutiesOwed } from './are-duties-owed.ts';
import { SettleJournal } from './settle-journal.ts';

const [ME, OTHER] = ['1', '2'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey];

test.each([
  ['true for a member who may ban', PERMISSIONS.BAN, true],
  ['false for a member who may only write', PERMISSIONS.SEND_MESSAGES, false],
])('without private channels, areDutiesOwed is %s', (_, permissions, isOwed) => {
  const member = 'a'.repeat(64) as Pubkey;
  const roleId = 'b'.repeat(64);
  const state = {
    rankedRoster: true,
    ownerHex: 'c'.repeat(64),
    banned: new Set(),
    channels: new Map(),
    roster: {
      roles: [{ roleId, name: 'Warden', rank: '1', permissions, color: 0, scope: { kind: 'server' } }],
      grants: [{ member, roleIds: [roleId] }],
    },
  } as unknown as ControlState;
  expect(areDutiesOwed(state, { privateChannels: [] }, member)).toBe(isOwed);
});

test('a change made while a run ends is handled by the next run', async () => {
  const journal = new SettleJournal('d'.repeat(64) as CommunityId, ME);
  await journal.owe();
  await journal.begin();
  const [isOwed] = await Promise.all([journal.end(true), journal.owe()]);
  expect([isOwed, (await journal.begin()).settle]).toEqual([true, true]);
});

test('a run leaves the changes of another tab pending, and an interrupted run leaves all of them', async () => {
  const id = 'e'.repeat(64) as CommunityId;
  const [here, there] = [new SettleJournal(id, ME), new SettleJournal(id, ME)];
  await here.owe();
  await here.begin();
  await there.owe();
  expect(await here.end(true)).toBe(true);
  expect((await there.begin()).settle).toBe(true);
  await there.end(false);
  expect((await here.begin()).settle).toBe(true);
  expect([await here.end(true), (await there.begin()).settle]).toEqual([false, false]);
});

test('another account on this device leaves the changes pending, except those of older versions', async () => {
  const id = 'f'.repeat(64) as CommunityId;
  const [mine, others] = [new SettleJournal(id, ME), new SettleJournal(id, OTHER)];
  await mine.owe();
  expect((await others.begin()).settle).toBe(false);
  await getLocalDb().kv.set(`t2owed:${id}:former`, true);
  expect((await others.begin()).settle).toBe(true);
  await others.end(true);
  expect([(await others.begin()).settle, (await mine.begin()).settle]).toEqual([false, true]);
});
