import { expect, onTestFinished, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { setChannelSyncContext } from './channel-contexts.ts';
import type { ChannelSyncContext } from './types.ts';
import { forgetHistories, noteHistory, takeAwaitedTurn } from './unfinished-histories.ts';

test('takeAwaitedTurn prefers the open channel, and alternates it with the others', () => {
  const [first, second, open] = ['first', 'second', 'open'] as ChannelId[] as [ChannelId, ChannelId, ChannelId];
  onTestFinished(forgetHistories);
  onTestFinished(setChannelSyncContext(open, {} as ChannelSyncContext));
  for (const id of [open, first, second]) noteHistory(id, { goesOn: true, isBroken: true });
  expect(Array.from({ length: 5 }, takeAwaitedTurn)).toEqual([open, first, open, second, open]);
});
