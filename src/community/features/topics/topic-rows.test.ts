import { expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { listTopics, topicPathText, type TopicChoice, type TopicRow } from './topic-rows.ts';

const topic = (id: string, parentId?: string, names?: Record<string, string>) =>
  ({ id, name: id, names, parentId }) as TopicRow;

/** Concurrent changes have put Ebb and Flow below each other. */
const TOPICS = [
  topic('Sea', undefined, { de: 'Meer', pt: ' ' }),
  topic('Tides', 'Sea', { pt: 'Marés' }),
  topic('Wrecks', 'deleted'),
  topic('Ebb', 'Flow'),
  topic('Flow', 'Ebb'),
  topic('Foam', 'Flow'),
];
const RECENT: Readonly<Record<string, number>> = { Wrecks: 2, Sea: 1 };

test.each([
  ['the top level, including topics without a valid parent', {}, ['Ebb', 'Flow', 'Sea', 'Wrecks']],
  ['topics with the latest activity first', { sort: 'recent' }, ['Wrecks', 'Sea', 'Ebb', 'Flow']],
  ['the topics below another one', { inside: 'Sea' as ChannelId }, ['Tides']],
  ['topics whose path matches in the reader’s language', { search: 'MEER' }, ['Sea', 'Tides']],
  ['a match within a cycle of topics', { search: 'flow / ebb' }, ['Ebb']],
] as const)('listTopics returns %s', (_, choice: Partial<TopicChoice>, names) => {
  const all = { search: '', inside: undefined, sort: 'name', ...choice } as const;
  expect(listTopics(TOPICS, all, 'de', (id) => RECENT[id] ?? 0).map(({ name }) => name)).toEqual(names);
});

test('topicPathText uses the names in the reader’s language, or else the original ones', () => {
  expect(['pt-BR', 'de', 'en'].map((locale) => topicPathText(TOPICS[1]!, TOPICS, locale))).toEqual([
    'Sea / Marés',
    'Meer / Tides',
    'Sea / Tides',
  ]);
});
