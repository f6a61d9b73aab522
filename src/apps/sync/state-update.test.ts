import { expect, test } from 'vitest';
import { readStateUpdate } from './state-update.ts';

test.each([
  ['JSON', '{"move":"e4"}', { move: 'e4' }],
  ['text that is not JSON', 'e4', 'e4'],
  [
    'JSON that is nested too deeply to be cloned, as text',
    '['.repeat(9_000) + ']'.repeat(9_000),
    '['.repeat(9_000) + ']'.repeat(9_000),
  ],
])('readStateUpdate reads %s', (_, content, payload) =>
  expect(structuredClone(readStateUpdate({ content, tags: [] }).payload)).toEqual(payload),
);
