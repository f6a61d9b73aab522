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
    'old and new messages with one person are one conversation, whose newest counts as it came',
    { old: [old('old', 8, ANA)], conversations: [now('new', 9, [ANA])] },
    [[ANA, 'new']],
  ],
  [
    'of equal times the old one stays',
    { old: [old('old', 9, ANA)], conversations: [now('new', 9, [ANA])] },
    [[ANA, 'old']],
  ],
  [
    'strangers wait apart, in groups too, and an answer lets them in',
    { conversations: [now('b', 3, [BEN]), now('ab', 2, [ANA, BEN]), now('c', 1, [CEM], { mine: true })] },
    [[CEM, 'c']],
    [
      [BEN, 'b'],
      [keyOf(ANA, BEN), 'ab'],
    ],
  ],
  [
    'another device has answered already',
    { conversations: [now('b', 3, [BEN])], index: [indexed(2, true, BEN)] },
    [[BEN, 'b']],
  ],
  [
    'conversations of other devices stand at their time, but not those of strangers',
    { conversations: [now('a', 3, [ANA])], index: [indexed(9, true, CEM), indexed(8, false, BEN)] },
    [
      [CEM, 'elsewhere'],
      [ANA, 'a'],
    ],
  ],
  [
    'whoever is blocked is in neither view',
    {
      muted: new Set([BEN, CEM]),
      old: [old('b', 3, BEN)],
      index: [indexed(9, true, BEN, CEM)],
      started: [keyOf(BEN)],
    },
    [],
  ],
  [
    'a group stays where it was when one of its people is blocked',
    {
      muted: new Set([BEN]),
      conversations: [now('ab', 3, [ANA, BEN]), now('bc', 2, [BEN, CEM])],
    },
    [[keyOf(ANA, BEN), 'ab']],
    [[keyOf(BEN, CEM), 'bc']],
  ],
  [
    'what was opened before there was a message stands at the top, and the open one first',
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
])('%s', (_, sources, inbox, requests = []) => expect(assemble(sources)).toEqual({ inbox, requests }));
