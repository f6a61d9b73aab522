import { expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import {
  channelCursorScope,
  channelHistoryScope,
  channelScope,
  communityControlScope,
  communityGuestbookScope,
  withdrawnScope,
} from '#src/core/names/wire-scopes.ts';
import { isTouchedBy } from './kept-screen.ts';

test.each([
  ['a message, an edit or a deletion in its channel', channelScope('attic'), true],
  ['older history, which can bring deletions too', channelHistoryScope('attic'), true],
  ['a message that was discarded', withdrawnScope('attic' as ChannelId, 'm1'), true],
  ['bans, roles and rules', communityControlScope('ostrel'), true],
  ['time-outs, and who has left', communityGuestbookScope('ostrel'), true],
  ['a look at the relays that has found nothing', channelCursorScope('attic'), false],
  ['a message elsewhere', channelScope('yard'), false],
  ['another community', communityControlScope('velk'), false],
])('what the device hears of makes a kept screen doubtful: %s', (_, scope, isTouched) =>
  expect(isTouchedBy(new Set([scope]), 'ostrel', 'attic')).toBe(isTouched),
);
