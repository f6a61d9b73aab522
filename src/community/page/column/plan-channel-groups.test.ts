import { expect, test } from 'vitest';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { MUTED_GROUP_KEY, planChannelGroups } from './plan-channel-groups.ts';

const channelOf = (idHex: string, category?: string) => ({ idHex, category }) as unknown as CommunityChannel;
const CHANNELS = [
  channelOf('news'),
  channelOf('antennas', 'Rooftop'),
  channelOf('passes', 'Rooftop'),
  channelOf('logs', 'Workshop'),
  channelOf('parts', 'Workshop'),
];

interface Reader {
  readonly muted?: string;
  readonly folded?: readonly string[];
  /** Empty categories that are shown nevertheless. */
  readonly empty?: string;
}

/** "logs" is open, and "passes" is unread. */
const planFor = ({ empty = '', folded = [], muted = '' }: Reader) =>
  planChannelGroups(CHANNELS, {
    categories: [
      { idHex: 'attic', name: 'Attic' },
      { idHex: 'vault', name: 'Vault' },
    ],
    showsEmpty: (id) => id === empty,
    folded,
    isCurrent: ({ idHex }) => idHex === 'logs',
    isUnread: ({ idHex }) => idHex === 'passes',
    isMuted: ({ idHex }) => muted.split(' ').includes(idHex),
    mutedTitle: (count) => `${count} muted`,
  });
const listOf = (reader: Reader) =>
  planFor(reader).map(({ category, channels }) => [category?.name, ...channels.map(({ idHex }) => idHex)].join(' '));

test.each<[string, Reader, readonly string[]]>([
  [
    'a folded category still shows the current and unread channels',
    { folded: ['rooftop', 'workshop'] },
    [' news', 'Rooftop passes', 'Workshop logs'],
  ],
  [
    'two muted channels stay in their category',
    { muted: 'antennas passes' },
    [' news', 'Rooftop antennas passes', 'Workshop logs parts'],
  ],
  [
    'three muted channels move to a folded group at the end',
    { muted: 'antennas passes parts' },
    [' news', 'Workshop logs', '3 muted'],
  ],
  [
    'the current channel stays visible in the muted group',
    { muted: 'antennas passes logs' },
    [' news', 'Workshop parts', '3 muted logs'],
  ],
  [
    'the muted group can be unfolded',
    { muted: 'news passes logs', folded: [MUTED_GROUP_KEY] },
    ['Rooftop antennas', 'Workshop parts', '3 muted news passes logs'],
  ],
  [
    'an empty category can be shown',
    { empty: 'vault' },
    [' news', 'Vault', 'Rooftop antennas passes', 'Workshop logs parts'],
  ],
  [
    'no channel moves if all are muted',
    { muted: 'news antennas passes logs parts' },
    [' news', 'Rooftop antennas passes', 'Workshop logs parts'],
  ],
])('planChannelGroups: %s', (_, reader, list) => expect(listOf(reader)).toEqual(list));

test.each([
  ['', ['Rooftop']],
  ['passes', []],
  ['news passes logs', []],
])('with "%s" muted, the unread categories are %j', (muted, names) => {
  const unread = planFor({ muted }).filter(({ hasUnread }) => hasUnread);
  expect(unread.map(({ category }) => category?.name)).toEqual(names);
});
