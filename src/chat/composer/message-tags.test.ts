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

test('buildMessageTags returns the tags in a fixed order', () => {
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
  ['one tag per hashtag, whatever its case', '#Sea #sea', {}, [['t', 'sea']]],
  ['nothing for references inside code', `\`#sea ${npub(ANA)} ${nevent} ${PICS}/a.png\` @Cre`, {}, []],
  [
    'each mentioned user once, but not the author',
    `${npub(ANA)} ${npub(ME)} nostr:${nprofileEncode({ pubkey: ANA })}`,
    {},
    [['p', ANA]],
  ],
  [
    'no mention for a reference without "nostr:" or with an incomplete id',
    `${npubEncode(ANA)} ${npub(ANA).slice(0, -1)}`,
    {},
    [],
  ],
  [
    'one mention for a user who is both mentioned and replied to',
    npub(ANA),
    { replyTo: reply },
    [
      ['p', ANA],
      ['q', EVENT, RELAY, ANA],
    ],
  ],
  [
    'no mention for a reply to the author’s own message',
    '',
    { replyTo: { ...reply, pubkey: ME } },
    [['q', EVENT, RELAY, ME]],
  ],
  [
    'no relay URL in an encrypted chat',
    nevent,
    { sealed: true, replyTo: reply },
    [
      ['q', EVENT, '', ANA],
      ['p', ANA],
    ],
  ],
  [
    'no relay URL if the chat has none',
    '',
    { relayUrl: undefined, replyTo: { ...reply, pubkey: ME } },
    [['q', EVENT, '', ME]],
  ],
  ['a quoted event with its relay and author', `see ${nevent}`, {}, [['q', EVENT, RELAY, ANA]]],
  ['a quoted address with its kind, author and identifier', `nostr:${naddr}`, {}, [['q', `30023:${ANA}:x`]]],
  ['custom emoji in the order of their first use', ':wave::fox: :wave: :none:', {}, [wave, fox]],
  ['only the roles that the author picked', '@Crew @Deck', { pickedRoleIds: new Set(['02']) }, [['role', '02']]],
])('buildMessageTags adds %s', (_, content, input, tags) => expect(tagsOf(content, input)).toEqual(tags));
