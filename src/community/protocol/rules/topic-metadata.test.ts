import { expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { applyTopicDetails, parseTopicMeta } from './topic-metadata.ts';

const parentId = 'ab'.repeat(32) as ChannelId;
const channelWith = (topic: unknown) => ({
  name: 'tides',
  private: false,
  custom: { 'app.ostrel.topic': topic, other: 1 },
});

test.each([
  ['no topic', undefined, {}],
  ['a list', [1], {}],
  ['a parent id in capitals', { parentId: parentId.toUpperCase() }, {}],
  ['an incomplete icon', { icon: { url: 'x', key: 'y' } }, {}],
  [
    'languages',
    { names: { en: ' Tides ', rus: 'П', EN: 'x', 'en-GB': 'x', de: ' ' } },
    { names: { en: ' Tides ', rus: 'П' } },
  ],
  [
    'translations that are too long',
    { names: { de: 'x'.repeat(65) }, descriptions: { de: 'x'.repeat(1024), fr: 'x'.repeat(1025) } },
    { descriptions: { de: 'x'.repeat(1024) } },
  ],
])('parseTopicMeta reads only valid fields: %s', (_, topic, details) =>
  expect(parseTopicMeta(channelWith(topic))).toEqual(details),
);

test('applyTopicDetails removes empty details, and keeps omitted details and unknown fields', () => {
  const before = channelWith({ parentId, names: { de: 'Gezeiten' }, theirs: 1 });
  const after = applyTopicDetails(before, { description: ' Ebb and flow ', names: { de: ' ' } });
  expect(after).toMatchObject({ name: 'tides', topic: 'Ebb and flow', custom: { other: 1 } });
  expect(after.custom).toMatchObject({ 'app.ostrel.topic': { version: 1, parentId, names: null, theirs: 1 } });
  expect(parseTopicMeta(applyTopicDetails(after, { parentId: undefined }))).toEqual({ description: 'Ebb and flow' });
});
