import { naddrEncode, neventEncode, noteEncode, nprofileEncode, npubEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { buildMessageTags, type MessageTagsInput } from './message-tags.ts';
import { findQuotedReferences } from './quoted-references.ts';

const [ME, ANA, BO, EVENT, OTHER] = ['aa', 'b1', 'c2', 'd3', 'e4'].map((digits) => digits.repeat(32)) as [
  string,
  string,
  string,
  string,
  string,
];
const RELAY = 'wss://relay.example';
const PICS = 'https://pics.example';
const npub = (pubkey: string) => `nostr:${npubEncode(pubkey)}`;

const tagsOf = (content: string, input: Partial<MessageTagsInput> = {}) =>
  buildMessageTags(content, {
    groupId: 'g',
    relayUrl: RELAY,
    sealed: false,
    me: ME,
    quotes: findQuotedReferences(content),
    emojis: [
      { shortcode: 'wave', url: `${PICS}/wave.png` },
      { shortcode: 'fox', url: `${PICS}/fox.png` },
    ],
    roles: [
      { id: '01', name: 'Crew' },
      { id: '02', name: 'Deck' },
    ],
    pickedRoleIds: new Set(['01', '02']),
    ...input,
  }).slice(1);

const reply = { id: EVENT, kind: 9, created_at: 1, pubkey: ANA, content: '', tags: [] };
const wave = ['emoji', 'wave', `${PICS}/wave.png`];
const fox = ['emoji', 'fox', `${PICS}/fox.png`];

test('every kind of tag has its place', () => {
  const attached = ['imeta', `url ${PICS}/a.jpg`, 'm image/jpeg', 'dim 4x3'];
  const carried = ['imeta', `url ${PICS}/b.jpg`, 'm image/jpeg'];
  const note = noteEncode(OTHER);
  const content = `@Deck @Crew ${PICS}/c.mp4 :fox: ${npub(BO)} ${note} #sea ${PICS}/b.jpg ${PICS}/a.jpg`;
  const input: Partial<MessageTagsInput> = {
    replyTo: { ...reply, replyQuote: { text: 'so' } },
    attachmentTags: [attached],
    carriedTags: [carried, ['emoji', 'gone', `${PICS}/gone.png`]],
  };
  expect(tagsOf(content, input)).toEqual([
    ['t', 'sea'],
    ['p', BO],
    ['q', EVENT, RELAY, ANA],
    ['quote', 'so'],
    ['p', ANA],
    ['q', OTHER, ''],
    fox,
    attached,
    carried,
    ['imeta', `url ${PICS}/c.mp4`, 'm video/mp4'],
    ['role', '01'],
    ['role', '02'],
  ]);
});

const nevent = neventEncode({ id: EVENT, relays: [RELAY, 'wss://b.example'], author: ANA });
const naddr = naddrEncode({ kind: 30_023, pubkey: ANA, identifier: 'x' });

test.each<[string, string, Partial<MessageTagsInput>, string[][]]>([
  ['nothing', 'hello', {}, []],
  ['a hashtag once, whatever its case', '#Sea #sea', {}, [['t', 'sea']]],
  ['nothing that stands in code', `\`#sea ${npub(ANA)} ${nevent} ${PICS}/a.png\` @Cre`, {}, []],
  [
    'people once, never the writer',
    `${npub(ANA)} ${npub(ME)} nostr:${nprofileEncode({ pubkey: ANA })}`,
    {},
    [['p', ANA]],
  ],
  ['nobody for a bare or cut reference', `${npubEncode(ANA)} ${npub(ANA).slice(0, -1)}`, {}, []],
  [
    'no second mention of the one answered',
    npub(ANA),
    { replyTo: reply },
    [
      ['p', ANA],
      ['q', EVENT, RELAY, ANA],
    ],
  ],
  ['no mention when answering oneself', '', { replyTo: { ...reply, pubkey: ME } }, [['q', EVENT, RELAY, ME]]],
  [
    'no relay in a sealed chat',
    nevent,
    { sealed: true, replyTo: reply },
    [
      ['q', EVENT, '', ANA],
      ['p', ANA],
    ],
  ],
  [
    'no relay where the chat has none',
    '',
    { relayUrl: undefined, replyTo: { ...reply, pubkey: ME } },
    [['q', EVENT, '', ME]],
  ],
  ['an event with its relay and author', `see ${nevent}`, {}, [['q', EVENT, RELAY, ANA]]],
  ['an address by its parts', `nostr:${naddr}`, {}, [['q', `30023:${ANA}:x`]]],
  ['custom emoji by first use', ':wave::fox: :wave: :none:', {}, [wave, fox]],
  ['no role that was not picked', '@Crew @Deck', { pickedRoleIds: new Set(['02']) }, [['role', '02']]],
])('a message gets %s', (_, content, input, tags) => expect(tagsOf(content, input)).toEqual(tags));
