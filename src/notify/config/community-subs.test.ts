import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import type { ChannelId, CommunityId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { Community, FoldedChannel } from '#src/community/protocol/types.ts';
import { buildCommunityNotificationSubs } from './community-subs.ts';
import { dmLevelsFromNotifLevels } from './dm-levels.ts';

const hex = (digit: string) => digit.repeat(64);
const bytes = (value: number) => new Uint8Array(32).fill(value);
const [OWNER, ANA, BEN, CAL] = [hex('a'), hex('b'), hex('c'), hex('d')] as Pubkey[] as [Pubkey, Pubkey, Pubkey, Pubkey];

const town: Community = {
  id: bytes(7),
  idHex: bytesToHex(bytes(7)) as CommunityId,
  owner: OWNER,
  ownerSalt: bytes(8),
  root: bytes(9),
  rootEpoch: 0n,
  heldRoots: [{ epoch: 0n, key: bytes(9) }],
  privateChannels: [],
  relays: ['wss://a.example' as RelayUrl],
  name: 'As joined',
};
const channel = (digit: string, name: string): [string, FoldedChannel] => [
  hex(digit),
  {
    channelIdHex: hex(digit) as ChannelId,
    name,
    isPrivate: false,
    deleted: false,
    metadata: { name, private: false },
  },
];

test('a channel with restricted writers has a subscription for each of its streams', () => {
  const writer = { kind: 'writer', epoch: 3, pk: BEN, root: 0, by: OWNER } as const;
  const log = {
    channel: hex('1') as ChannelId,
    entries: [{ at: 10, spell: writer, extra: {} }],
    retired: [],
    extra: {},
  };
  const mayWrite = {
    scope: hex('1'),
    target: { kind: 'member', id: CAL },
    allow: PERMISSIONS.SEND_MESSAGES,
    deny: 0n,
  } as const;
  const state = controlStateWith({
    ownerHex: OWNER,
    roster: { roles: [], grants: [], everyone: PERMISSIONS.VIEW_CHANNEL, overwrites: [mayWrite] },
    channels: new Map([channel('2', 'talk'), channel('1', 'news')]),
    metadata: { name: 'Harbour', relays: [], message_expiration: 60.5 },
    banned: new Set([BEN, ANA]),
    writers: new Map([[hex('1'), log]]),
  });
  const context = { joinedAtMs: 5, nicknames: { [ANA]: 'Captain' } };
  const { subs } = buildCommunityNotificationSubs(town, state, context);
  expect(subs.map(({ channelName, postAuthors, streams }) => [channelName, streams[0]?.wepoch, postAuthors])).toEqual([
    ['news', undefined, [OWNER]],
    ['news', '3', [OWNER, CAL]],
    ['talk', undefined, undefined],
  ]);
  // Other programs read this, and compare it as text.
  const { streams, ...talk } = subs[2]!;
  expect(streams).toEqual([
    { pk: expect.stringMatching(/^\w{64}$/), convKey: expect.stringMatching(/^\w{64}$/), epoch: '0' },
  ]);
  expect(JSON.stringify(talk)).toBe(
    JSON.stringify({
      relays: ['wss://a.example'],
      communityId: town.idHex,
      communityName: 'Harbour',
      channelId: hex('2'),
      channelName: 'talk',
      banned: [ANA, BEN],
      mentionEveryoneAuthors: [OWNER],
      nicknames: { [ANA]: 'Captain' },
      joinedAtMs: 5,
      timerSecs: 60,
      gitAttachments: [],
    }),
  );
});

test('dmLevelsFromNotifLevels keeps only the levels of valid conversation keys', () => {
  const levels = {
    [`dm:${BEN}`]: 'nothing',
    [`dm:${ANA},${BEN}`]: 'all',
    [`dm:${BEN},${ANA}`]: 'all',
    [`dm:${ANA},${ANA}`]: 'all',
    [`dm:${ANA.toUpperCase()}`]: 'all',
    [`t2:${ANA}`]: 'all',
  } as const;
  expect(Object.entries(dmLevelsFromNotifLevels(levels))).toEqual([
    [`${ANA},${BEN}`, 'all'],
    [BEN, 'nothing'],
  ]);
});
