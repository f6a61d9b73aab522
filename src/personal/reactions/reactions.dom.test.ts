import { beforeEach, expect, test, vi } from 'vitest';
import { frequentReactionsKey } from '#src/core/names/storage-keys.ts';
import {
  clearFrequentReactionsCache,
  countReactionUse,
  getFrequentReactions,
  mergeFrequentReactions,
  onFrequentReactionCounted,
} from './frequent-reactions.ts';
import { buildQuickReactions } from './quick-reactions.ts';

const ADA = 'ad'.repeat(32);
const keys = () => getFrequentReactions(ADA).map(({ key, count }) => `${key}${count}`);

beforeEach(() => {
  localStorage.clear();
  clearFrequentReactionsCache();
  vi.useFakeTimers();
});

test('frequent reactions are sorted by count, then by last use, also after a reload', () => {
  countReactionUse(ADA, '🔥');
  vi.advanceTimersByTime(2_000);
  countReactionUse(ADA, ':wave:', 'https://pictures.example/wave.png', 'wave');
  countReactionUse(ADA, '🌊');
  countReactionUse(ADA, '🌊');
  countReactionUse(undefined, '🌊');
  clearFrequentReactionsCache();
  expect(keys()).toEqual(['🌊2', ':wave:1', '🔥1']);
  countReactionUse(ADA, ':wave:');
  expect(getFrequentReactions(ADA)[1]).toMatchObject({ pickerId: 'wave', url: 'https://pictures.example/wave.png' });
});

test('a full list of frequent reactions accepts no new one', () => {
  for (let index = 0; index < 32; index++) for (const _ of 'ab') countReactionUse(ADA, `:e${index}:`);
  countReactionUse(ADA, '🔥');
  expect([keys().length, keys().includes('🔥1')]).toEqual([32, false]);
});

test('mergeFrequentReactions keeps the higher count and publishes nothing', () => {
  const published = vi.fn<(pubkey: string) => void>();
  countReactionUse(ADA, '🔥');
  const release = onFrequentReactionCounted(published);
  mergeFrequentReactions(ADA, [
    { key: '🔥', count: 7, usedAt: 1 },
    { key: '🌊', count: 3, usedAt: 1 },
  ]);
  mergeFrequentReactions(ADA, [{ key: '🔥', count: 2, usedAt: 1 }]);
  expect(keys()).toEqual(['🔥7', '🌊3']);
  expect(published).not.toHaveBeenCalled();
  release();
});

test.each(['{', '"text"', '[null, {"key": 5, "count": 1}, {"key": "🔥"}]'])(
  'getFrequentReactions ignores the stored value %s',
  (text) => {
    localStorage.setItem(frequentReactionsKey(ADA), text);
    expect(keys()).toEqual([]);
  },
);

test('buildQuickReactions returns pinned, frequent and default reactions without duplicates', () => {
  const habits = [
    { key: '🌊', count: 9, usedAt: 1 },
    { key: '🔥', count: 2, usedAt: 1 },
  ];
  const slots = buildQuickReactions(habits, [{ key: '🔥', set: 'a set' }], 4);
  expect(slots).toEqual([
    { key: '🔥', set: 'a set', pinned: true },
    { key: '🌊', pinned: false },
    { key: '👍', pinned: false },
    { key: '❤️', pinned: false },
  ]);
});
