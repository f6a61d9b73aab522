import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isTrueOfPeers } from '#src/accounts/lists/follows/known-peers.ts';
import { joinPeerKey } from '../../conversation-key.ts';
import type { DmIndexEntry } from '../../index/index-entries.ts';
import type { Dm17ConversationRow } from '../../types.ts';
import { assembleConversationRows, type ConversationSources, latestMarkerOf } from './assemble-rows.ts';

const [ME, ANA, BEN, CEM] = ['0', 'a', 'b', 'c'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey, Pubkey, Pubkey];
const keyOf = (...peers: Pubkey[]) => joinPeerKey(peers);

/** A message that arrived long after it was written, and is ordered by `at`. */
const now = (text: string, at: number, peers: Pubkey[], changes = {}): Dm17ConversationRow =>
  ({
    key: keyOf(...peers),
    peers,
    latest: {
      rumorId: text,
      author: peers[0],
      kind: 14,
      content: text,
      tags: [],
      createdAt: -600,
      arrivedAt: at + 2,
      peers,
    },
    mine: false,
    ...changes,
  }) as unknown as Dm17ConversationRow;
const old = (id: string, at: number, peer: Pubkey, mine = false) => ({
  peer,
  mine,
  latest: { id, pubkey: peer, created_at: at, kind: 4, content: '?', tags: [] },
});
const indexed = (at: number, mine: boolean, ...peers: Pubkey[]): DmIndexEntry => ({
  key: keyOf(...peers),
  latest: { createdAt: at, id: 'elsewhere' },
  mine,
});

/** Only Ana is followed. */
function assemble(sources: Partial<ConversationSources>) {
  const muted = sources.muted ?? new Set<string>();
  const { inbox, requests } = assembleConversationRows({
    old: [],
    conversations: [],
    index: [],
    muted,
    isKnownConversation: (peers, mine) => isTrueOfPeers(peers, muted, (pubkey) => mine || pubkey === ANA),
    started: [],
    active: undefined,
    self: ME,
    ...sources,
  });
  const shown = (rows: typeof inbox) => rows.map((row) => [row.key, latestMarkerOf(row)?.id]);
  return { inbox: shown(inbox), requests: shown(requests) };
}

test.each<[string, Partial<ConversationSources>, [string, string?][], [string, string?][]?]>([
  [
    'merges old and new messages with a user and shows the latest arrival',
    { old: [old('old', 8, ANA)], conversations: [now('new', 9, [ANA])] },
    [[ANA, 'new']],
  ],
  [
    'prefers the old message if both have the same time',
    { old: [old('old', 9, ANA)], conversations: [now('new', 9, [ANA])] },
    [[ANA, 'old']],
  ],
  [
    'lists strangers and groups with strangers as requests until the user replies',
    { conversations: [now('b', 3, [BEN]), now('ab', 2, [ANA, BEN]), now('c', 1, [CEM], { mine: true })] },
    [[CEM, 'c']],
    [
      [BEN, 'b'],
      [keyOf(ANA, BEN), 'ab'],
    ],
  ],
  [
    'accepts a stranger whom the user has answered on another device',
    { conversations: [now('b', 3, [BEN])], index: [indexed(2, true, BEN)] },
    [[BEN, 'b']],
  ],
  [
    'adds accepted conversations of other devices, but none with strangers',
    { conversations: [now('a', 3, [ANA])], index: [indexed(9, true, CEM), indexed(8, false, BEN)] },
    [
      [CEM, 'elsewhere'],
      [ANA, 'a'],
    ],
  ],
  [
    'omits blocked users',
    {
      muted: new Set([BEN, CEM]),
      old: [old('b', 3, BEN)],
      index: [indexed(9, true, BEN, CEM)],
      started: [keyOf(BEN)],
    },
    [],
  ],
  [
    'keeps a group in its list if one member is blocked',
    {
      muted: new Set([BEN]),
      conversations: [now('ab', 3, [ANA, BEN]), now('bc', 2, [BEN, CEM])],
    },
    [[keyOf(ANA, BEN), 'ab']],
    [[keyOf(BEN, CEM), 'bc']],
  ],
  [
    'puts started conversations without messages first, the open one on top',
    {
      conversations: [now('a', 3, [ANA])],
      started: [keyOf(ANA), keyOf(BEN), keyOf(CEM), keyOf(ME)],
      active: keyOf(BEN),
    },
    [
      [BEN, undefined],
      [CEM, undefined],
      [ANA, 'a'],
    ],
  ],
])('assembleConversationRows %s', (_, sources, inbox, requests = []) =>
  expect(assemble(sources)).toEqual({ inbox, requests }),
);
