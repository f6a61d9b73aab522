import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { PERMISSIONS } from '../roster/permissions.ts';
import type { Roster } from '../types.ts';
import { everyoneMayMentionAll, mayMentionEveryone, mentionsEveryone } from './everyone-mentions.ts';

test.each([
  ['@everyone look', true],
  ['look, (@everyone)!', true],
  ['me@everyone', false],
  ['@@everyone', false],
  ['@everyone_else', false],
  ['@Everyone', false],
])('%j mentions everyone: %s', (text, mentions) => expect(mentionsEveryone(text)).toBe(mentions));

test('only the owner may mention everyone, unless @everyone has the permission', () => {
  const [owner, member] = ['0', '1'].map((char) => char.repeat(64)) as [Pubkey, Pubkey];
  const closed: Roster = { roles: [], grants: [] };
  const open: Roster = { ...closed, everyone: PERMISSIONS.MENTION_EVERYONE };
  const may = (roster: Roster, author: Pubkey) => mayMentionEveryone('@everyone', roster, owner, author);
  expect([may(closed, owner), may(closed, member), may(open, member)]).toEqual([true, false, true]);
  expect([closed, open].map(everyoneMayMentionAll)).toEqual([false, true]);
});
