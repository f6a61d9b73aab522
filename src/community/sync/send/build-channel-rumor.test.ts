import { expect, test } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ChannelSendInput } from '#src/community/protocol/types.ts';
import { buildChannelRumor, type ChannelRumorContext } from './build-channel-rumor.ts';

const [id, author, sender] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, Pubkey, Pubkey];
const term = { scope: 'personal', author: sender, id, version: '1', term: 'mast', meaning: 'a pole', forms: [] };
const context: ChannelRumorContext = {
  channel: { idHex: 'd'.repeat(64) as ChannelId, current: { epoch: 3n } },
  state: { metadata: { name: 'Harbour', relays: [], message_expiration: 60 } },
  sender,
  ms: 1_700_000_000_042,
  settings: { definitions: [JSON.stringify(term)], definitionsAutoAttach: true },
  writerTags: [['wepoch', '2']],
};
const LIFETIME = ['expiration', '1700000060'];
const definition = ['ostrel-definition', JSON.stringify({ term: 'mast', forms: [], meaning: 'a pole', version: '1' })];
const parent = { id, kind: 9, pubkey: author, tags: [] };

test.each<[string, ChannelSendInput, number, string[][]]>([
  [
    'a message has the definitions of the terms in its text, and no others',
    {
      content: 'up the mast',
      extraTags: [
        ['q', id],
        ['ostrel-definition', '{}'],
      ],
    },
    9,
    [['q', id], definition, LIFETIME],
  ],
  [
    'a reply is a comment, whatever kind was requested',
    { content: 'yes', kind: 9, replyTo: parent, expiration: null },
    1111,
    [
      ['K', '9'],
      ['E', id, '', author],
      ['P', author],
      ['k', '9'],
      ['e', id, '', author],
      ['p', author],
    ],
  ],
  [
    'a reaction names the author of its target',
    { content: '+', kind: 7, target: id, targetPubkey: author, expiration: 5 },
    7,
    [
      ['e', id],
      ['p', author],
      ['k', '9'],
      ['expiration', '5'],
    ],
  ],
  [
    'a deletion has no expiration',
    { content: '', kind: 5, target: id, targetKind: 7 },
    5,
    [
      ['e', id],
      ['k', '7'],
    ],
  ],
  [
    'an edit names its target and expires like a message',
    { content: 'no', kind: 3302, target: id },
    3302,
    [['e', id], LIFETIME],
  ],
  [
    'the lifetime of a poll begins with its end',
    { content: 'Where?', kind: 1068, extraTags: [['endsAt', '1700086400']] },
    1068,
    [
      ['endsAt', '1700086400'],
      ['expiration', '1700086460'],
    ],
  ],
  [
    'the lifetime of an event begins with its end',
    { content: '', kind: 31_923, extraTags: [['start', '1700172800']] },
    31_923,
    [
      ['start', '1700172800'],
      ['expiration', '1700172860'],
    ],
  ],
])('buildChannelRumor: %s', (_, input, kind, tags) => {
  const binding = [
    ['channel', 'd'.repeat(64)],
    ['epoch', '3'],
  ];
  expect(buildChannelRumor(input, context)).toMatchObject({
    kind,
    pubkey: sender,
    created_at: 1_700_000_000,
    tags: [...binding, ...tags, ['wepoch', '2'], ['ms', '42']],
  });
});
