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
  ['the top of the tree, and what has lost its place', {}, ['Ebb', 'Flow', 'Sea', 'Wrecks']],
  ['the newest first', { sort: 'recent' }, ['Wrecks', 'Sea', 'Ebb', 'Flow']],
  ['what stands below a topic', { inside: 'Sea' as ChannelId }, ['Tides']],
  ['what the reader calls so, or something above it', { search: 'MEER' }, ['Sea', 'Tides']],
  ['also what stands in a circle', { search: 'flow / ebb' }, ['Ebb']],
] as const)('the page lists %s', (_, choice: Partial<TopicChoice>, names) => {
  const all = { search: '', inside: undefined, sort: 'name', ...choice } as const;
  expect(listTopics(TOPICS, all, 'de', (id) => RECENT[id] ?? 0).map(({ name }) => name)).toEqual(names);
});

test('a topic is called as in the reader’s language, or as whoever made it has called it', () => {
  expect(['pt-BR', 'de', 'en'].map((locale) => topicPathText(TOPICS[1]!, TOPICS, locale))).toEqual([
    'Sea / Marés',
    'Meer / Tides',
    'Sea / Tides',
  ]);
});
