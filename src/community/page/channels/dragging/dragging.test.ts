import { expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import {
  applyPendingLayout,
  channelLayoutSnapshot,
  layoutChangesForMove,
  moveChannelInLayout,
  pendingLayoutOf,
} from './channel-layout.ts';
import { type MeasuredDropTarget, nearestDropTarget, neighbourDropTarget } from './drop-targets.ts';

const id = (name: string) => name as ChannelId;
/** "news@Rooftop" is in the category "Rooftop". */
const channelsOf = (list: string, ranked: boolean) =>
  list.split(' ').map((text) => {
    const [name = '', category] = text.split('@');
    return { idHex: id(name), name, ...(category && { category, ...(ranked && { categoryId: category }) }) };
  }) as unknown as CommunityChannel[];
const textOf = (channels: readonly CommunityChannel[]) =>
  channels.map(({ category, idHex }) => (category ? `${idHex}@${category}` : idHex)).join(' ');

function drop(list: string, name: string, gap: number, category: string | undefined, ranked: boolean) {
  const channels = channelsOf(list, ranked);
  const before = channelLayoutSnapshot(channels, ranked);
  const after = moveChannelInLayout(before, id(name), gap, category);
  const shown = applyPendingLayout(channels, pendingLayoutOf(after), ranked ? (categoryId) => categoryId : undefined);
  const changes = layoutChangesForMove(before, after, id(name), ranked);
  return { shown: textOf(shown), written: changes.map(({ idHex, position }) => `${idHex} ${position}`).join(', ') };
}

test.each<[string, [string, string, number, string?], string, string]>([
  ['below the next channel', ['main a b c', 'a', 3], 'main b a c', 'a 2'],
  ['above the previous channel', ['main a b c', 'c', 2], 'main a c b', 'c 2'],
  ['on its own upper edge', ['main a b c', 'b', 2], 'main a b c', ''],
  ['on its own lower edge', ['main a b c', 'b', 3], 'main a b c', ''],
  ['into the category below it', ['a b c@X', 'b', 2, 'X'], 'a b@X c@X', 'b 1'],
  ['out of its category', ['a b@X', 'b', 1], 'a b', 'b 1'],
  ['beyond the end', ['a b', 'a', 9], 'b a', 'a 1'],
])('with ranked roles a channel is dropped %s', (_, [list, name, gap, category], shown, written) =>
  expect(drop(list, name, gap, category, true)).toEqual({ shown, written }),
);

test('without ranked roles, the first move writes the positions of all channels', () => {
  expect(drop('a b c@Rooftop', 'a', 3, 'Rooftop', false)).toEqual({
    shown: 'b c@Rooftop a@Rooftop',
    written: 'b 0, c 1, a 2',
  });
});

const edges = (row: string, index: number, top: number, category?: string): MeasuredDropTarget[] => [
  { index, category, y: top, row: id(row), edge: 'top' },
  { index: index + 1, category, y: top + 30, row: id(row), edge: 'bottom' },
];
/** The main channel is first in the order but isn't rendered. */
const TARGETS: readonly MeasuredDropTarget[] = [
  ...edges('a', 1, 0),
  ...edges('b', 2, 30),
  { index: 3, category: 'empty', y: 80 },
  ...edges('c', 3, 120, 'X'),
  { index: 4, y: 200, newCategory: true },
];

test.each<[string, -1 | 1, object | undefined]>([
  ['a', -1, undefined],
  ['a', 1, { index: 3, category: undefined }],
  ['b', -1, { index: 1, category: undefined }],
  ['b', 1, { index: 3, category: 'empty' }],
  ['c', -1, { index: 3, category: 'empty' }],
  ['c', 1, undefined],
])('neighbourDropTarget moves %s by %i to the next gap', (name, direction, gap) => {
  const target = neighbourDropTarget(TARGETS, id(name), direction);
  expect(target && { index: target.index, category: target.category }).toEqual(gap);
});

test('nearestDropTarget returns the nearest gap, or the first of two equally near ones', () => {
  expect(nearestDropTarget(TARGETS, 30)).toMatchObject({ row: 'a', edge: 'bottom' });
  expect(nearestDropTarget(TARGETS, 185)).toMatchObject({ newCategory: true });
});
