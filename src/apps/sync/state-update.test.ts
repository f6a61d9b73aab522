import { expect, test } from 'vitest';
import { readStateUpdate } from './state-update.ts';

test.each([
  ['JSON', '{"move":"e4"}', { move: 'e4' }],
  ['any other text', 'e4', 'e4'],
  ['JSON that no window can hand on', '['.repeat(9_000) + ']'.repeat(9_000), '['.repeat(9_000) + ']'.repeat(9_000)],
])('an update can hold %s', (_, content, payload) =>
  expect(structuredClone(readStateUpdate({ content, tags: [] }).payload)).toEqual(payload),
);
