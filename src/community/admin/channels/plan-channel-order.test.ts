import { expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { countWithinCategories, planChannelOrder, type PositionedChannel } from './plan-channel-order.ts';

/** "a" is outside all categories, "sb" is in the category "s". */
const channelsNamed = (...names: readonly string[]): PositionedChannel[] =>
  names.map((name, index) => ({
    idHex: name as ChannelId,
    ...(name.length > 1 && { categoryId: name[0]! }),
    positionKey: 'BCDEFGH'[index]!,
  }));
const move = (name: string, position: number, categoryId?: string) => ({
  idHex: name as ChannelId,
  position,
  categoryId,
});

test.each([
  ['to the front of its category', [move('sc', 0, 's')], ['sc']],
  ['to the front of another category', [move('a', 0, 's')], ['a into s']],
  ['out of its category to the end', [move('sb', 9)], ['sb into none']],
  ['to its current position', [], []],
])('planChannelOrder writes only the channel that moves %s', (_, moves, written) => {
  const placements = planChannelOrder(channelsNamed('a', 'sb', 'sc'), moves);
  const texts = placements.map(({ categoryId = 'none', hasNewCategory, idHex }) =>
    hasNewCategory ? `${idHex} into ${categoryId}` : idHex,
  );
  expect(texts).toEqual(written);
});

test('a channel without a position gets one when another channel moves before it', () => {
  const [first, second, third] = channelsNamed('a', 'b', 'c') as [
    PositionedChannel,
    PositionedChannel,
    PositionedChannel,
  ];
  const channels = [first, third, { idHex: second.idHex }];
  expect(planChannelOrder(channels, [move('c', 0)]).map(({ idHex }) => idHex)).toEqual(['c', 'b']);
});

test.each([
  ['before a visible channel that a hidden one follows', 0, 0],
  ['after that channel and the hidden one', 1, 2],
  ['at the end', 2, 3],
])('countWithinCategories counts hidden channels too: %s', (_, position, expected) => {
  const channels = channelsNamed('a', 'hidden', 'c', 'd').map(({ idHex, positionKey }) => ({ idHex, positionKey }));
  const visible = channels.filter(({ idHex }) => idHex !== 'hidden');
  expect(countWithinCategories(channels, visible, [move('d', position)])).toMatchObject([{ position: expected }]);
});
