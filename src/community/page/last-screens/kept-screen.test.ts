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
  ['a message, an edit or a deletion in the channel', channelScope('attic'), true],
  ['older history of the channel, which can contain deletions', channelHistoryScope('attic'), true],
  ['a discarded message', withdrawnScope('attic' as ChannelId, 'm1'), true],
  ['a change of bans, roles or settings', communityControlScope('ostrel'), true],
  ['a time-out or a member who leaves', communityGuestbookScope('ostrel'), true],
  ['a relay request without new messages', channelCursorScope('attic'), false],
  ['a message in another channel', channelScope('yard'), false],
  ['another community', communityControlScope('velk'), false],
])('isTouchedBy for %s', (_, scope, isTouched) =>
  expect(isTouchedBy(new Set([scope]), { communityId: 'ostrel', channelId: 'attic' })).toBe(isTouched),
);
