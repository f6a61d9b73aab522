import { expect, test } from 'vitest';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { parseGroupMetadata } from '../model/relay-group.ts';
import type { RelayGroup } from '../types.ts';
import { changedFields, type GroupFields } from './group-fields.ts';
import { planSections } from './plan-sections.ts';

const relay = 'wss://relay.example' as RelayUrl;
const groupOf = (id: string, ...tags: string[][]): RelayGroup =>
  parseGroupMetadata(
    { id, kind: 39_000, pubkey: 'relay', created_at: 1, content: '', tags: [['d', id], ...tags] },
    relay,
  )!;

test('planSections puts each channel of a workspace into one section', () => {
  const { archived, conversations, forums, streams } = planSections(
    [
      groupOf('chat'),
      groupOf('flow', ['t', 'workflow']),
      groupOf('forum', ['t', 'forum'], ['hidden']),
      groupOf('old forum', ['t', 'forum'], ['archived', 'true']),
      groupOf('ann', ['hidden']),
      groupOf('ben', ['hidden']),
    ],
    new Set(['ben']),
  );
  const idsOf = (groups: readonly RelayGroup[]) => groups.map(({ id }) => id);
  expect([streams, forums, conversations, archived].map(idsOf)).toEqual([
    ['chat', 'flow'],
    ['forum'],
    ['ann'],
    ['old forum'],
  ]);
});

const garden = groupOf('g', ['name', 'garden'], ['about', 'plants'], ['closed']);

test.each<[string, Partial<GroupFields>, object]>([
  ['nothing', {}, {}],
  ['nothing for a value typed back to its original', { name: ' garden ', isClosed: true }, {}],
  ['the id for a cleared name', { name: ' ' }, { name: 'g' }],
  ['an empty text for a cleared topic', { about: '' }, { about: '' }],
  ['a changed switch', { isPrivate: true }, { isPrivate: true }],
])('changedFields returns %s', (_, edits, patch) => expect(changedFields(garden, edits)).toEqual(patch));
