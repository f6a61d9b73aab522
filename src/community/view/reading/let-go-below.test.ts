import { expect, test } from 'vitest';
import type { EventId } from '#src/core/contracts/ids.ts';
import type { ChannelRow } from '#src/community/sync/send/channel-rows.ts';
import { letGoBelow } from './let-go-below.ts';

const rowOf = (rumorId: string, createdAt: number, ...tags: string[][]) => ({ rumorId, createdAt, tags }) as ChannelRow;

test('letGoBelow keeps the replies of an open thread with their reactions, however old', () => {
  const rows = [
    rowOf('root', 1),
    rowOf('other', 2),
    rowOf('answer', 3, ['E', 'root'], ['e', 'root']),
    rowOf('like', 4, ['e', 'answer']),
    rowOf('like of other', 5, ['e', 'other']),
    rowOf('quote', 6, ['q', 'root']),
    rowOf('new', 10),
  ];
  const kept = letGoBelow(rows, { until: 10, ids: new Set() }, ['root' as EventId]);
  expect(kept.map(({ rumorId }) => rumorId)).toEqual(['root', 'answer', 'like', 'new']);
});
