import { expect, test } from 'vitest';
import type { ChannelMetadata } from '#src/community/protocol/types.ts';
import { distinctCategoryNames, groupChannelsByCategory, orderChannelCategories } from './channel-categories.ts';
import {
  channelViewOf,
  legacyCategoryName,
  legacyChannelPosition,
  withChannelView,
  withLegacyCategory,
  withLegacyPosition,
} from './legacy-placement.ts';

const metadata: ChannelMetadata = { name: 'general', private: false, custom: { other: 1 } };

test('a legacy position and category are added and removed without changing other custom fields', () => {
  const positioned = withLegacyCategory(withLegacyPosition(metadata, 3), ' Games ');
  expect([legacyChannelPosition(positioned), legacyCategoryName(positioned)]).toEqual([3, 'Games']);
  expect(withLegacyCategory(withLegacyPosition(positioned))).toEqual(metadata);
  expect(withLegacyPosition(withLegacyPosition({ name: 'a', private: false }, 1))).toEqual({
    name: 'a',
    private: false,
  });
});

test.each([
  [{ 'sarvik.order': { position: -1 }, 'sarvik.category': { name: 'ä'.repeat(33) } }],
  [{ 'sarvik.order': 3, 'sarvik.category': { name: '  ' } }],
  [undefined],
])('%o has no valid legacy position or category', (custom) => {
  const other = { ...metadata, custom };
  expect([legacyChannelPosition(other), legacyCategoryName(other)]).toEqual([undefined, undefined]);
});

test.each([
  [{}, 'chat'],
  [{ view: 'forum' }, 'forum'],
  [{ view: 'kind of a later version' }, 'chat'],
  [{ voice: true }, 'voice'],
  [{ voice: true, view: 'chat' }, 'chat'],
])('channelViewOf reads %o as %s', (fields, view) => {
  expect(channelViewOf({ ...metadata, ...fields })).toBe(view);
  expect(channelViewOf(withChannelView(metadata, channelViewOf({ ...metadata, ...fields })))).toBe(view);
});

test('channels are grouped by category, in the order of the community’s categories', () => {
  const channels = [
    { name: 'a', category: 'Games' },
    { name: 'b', category: ' ' },
    { name: 'c', category: 'games ' },
    { name: 'd', category: 'Staff', categoryId: 'id-1' },
  ];
  const nameOf = ({ category }: (typeof channels)[number]) => category;
  const { categories, uncategorized } = groupChannelsByCategory(channels, nameOf);
  expect(uncategorized.map(({ name }) => name)).toEqual(['b']);
  const records = [
    { idHex: 'id-2-and-more', name: '' },
    { idHex: 'id-3', name: 'hidden' },
    { idHex: 'id-1', name: 'Staff' },
  ];
  const ordered = orderChannelCategories(categories, records, (id) => id !== 'id-3');
  expect(ordered.map((group) => [group.name, group.channels.map(({ name }) => name).join('')])).toEqual([
    ['id-2-and', ''],
    ['Staff', 'd'],
    ['Games', 'ac'],
  ]);
  expect(distinctCategoryNames(channels, nameOf)).toEqual(['Games', 'Staff']);
});
