import { expect, test } from 'vitest';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { popularHashtags } from './popular-hashtags.ts';

const message = (id: string, pubkey: string, created_at: number, hashtags: readonly string[], channel = 'harbour') =>
  ({ id, pubkey, created_at, tags: [['channel', channel], ...hashtags.map((tag) => ['t', tag])] }) as TimelineMessage;

test('popularHashtags counts a hashtag and its aliases once per message within the time range', () => {
  const messages = [
    message('a', 'ann', 10, ['Boats', 'ships', 'no tag']),
    message('a', 'ann', 10, ['boats']),
    message('b', 'ben', 20, ['ship', 'tides']),
    message('c', 'ann', 21, ['tides']),
    message('d', 'ann', 20, ['nets']),
    message('early', 'ann', 9, ['nets']),
    message('late', 'ann', 22, ['nets']),
  ];
  const tagsOf = ({ tags }: TimelineMessage) => tags.flatMap(([name, value = '']) => (name === 't' ? value : []));
  const popular = popularHashtags(messages, tagsOf, { ships: ['ship', 'boats'] }, 10, 21);
  expect(popular.map(({ tag, count, participants, latest }) => [tag, count, [...participants], latest.id])).toEqual([
    ['tides', 2, ['ben', 'ann'], 'c'],
    ['ships', 2, ['ann', 'ben'], 'b'],
    ['nets', 1, ['ann'], 'd'],
  ]);
});
