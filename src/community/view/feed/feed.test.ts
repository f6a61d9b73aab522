import { expect, test } from 'vitest';
import { idOf, rowOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { mergeFeed } from './merge-feed.ts';
import { planFeedRows } from './plan-feed-rows.ts';

const said = (id: string, ms: number) => rowOf(id, 'ann', { ms });

test('mergeFeed merges all channels into one list, down to the first possible gap', () => {
  const quiet = [said('a', 10), said('b', 50)];
  const busy = [said('c', 30), said('d', 50)];
  const ids = (since?: number) => {
    const { hasMore, messages, read } = mergeFeed([{ shown: quiet }, { shown: busy, readSinceMs: since }]);
    expect(read).toHaveLength(4); // Counts include all of them.
    return [messages.map(({ rumorId }) => rumorId), hasMore];
  };
  const sameMoment = [idOf('b'), idOf('d')].toSorted().toReversed();
  expect(ids()).toEqual([[...sameMoment, idOf('c'), idOf('a')], false]);
  expect(ids(30)).toEqual([[...sameMoment, idOf('c')], true]);
});

test('planFeedRows gives adjacent messages of one channel and day a shared heading', () => {
  const noon = new Date(2026, 4, 20, 12).getTime() / 1000;
  const message = (channel: string, hoursBefore: number) =>
    ({ created_at: noon - hoursBefore * 3600, tags: [['channel', channel]] }) as unknown as TimelineMessage;
  const rows = planFeedRows([message('a', 0), message('a', 1), message('b', 2), message('b', 24), message('b', 25)]);
  expect(rows.map(({ startsChannel, startsDay }) => [startsDay, startsChannel])).toEqual([
    [true, true],
    [false, false],
    [false, true],
    [true, true],
    [false, false],
  ]);
});
