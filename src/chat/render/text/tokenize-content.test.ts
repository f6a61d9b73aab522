import { naddrEncode, neventEncode, noteEncode, nprofileEncode, npubEncode } from 'nostr-tools/nip19';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { loadPublicSuffixes } from './markdown/icann-domain.ts';
import { renderTokenCache } from './render-token-cache.ts';
import { areOutdatedTokens, tokenizeContent } from './tokenize-content.ts';
import type { MessageToken } from './types.ts';

vi.hoisted(() => Object.assign(globalThis, { ENV: { RELAY_GROUPS: 'true' } }));

const ANA = 'a1'.repeat(32);
const EVENT = 'e1'.repeat(32);
const RELAY = 'wss://relay.example' as RelayUrl;
const APP = 'https://app.example';
const INVITE = `${APP}/invite/${naddrEncode({ kind: INVITE_BUNDLE_KIND, pubkey: ANA, identifier: '' })}#BAEx`;

beforeEach(() => vi.stubGlobal('location', { origin: APP, host: 'app.example' }));
afterEach(() => {
  vi.unstubAllGlobals();
  renderTokenCache.clear();
});

function tokenize(content: string, tags: string[][] = [], kind = 9): readonly MessageToken[] {
  renderTokenCache.clear();
  return tokenizeContent({ id: EVENT, pubkey: ANA, kind, tags, content }, undefined, false, true);
}

const text = (value: string): MessageToken => ({ type: 'text', value });
const link = (url: string): MessageToken => ({ type: 'inline-link', url });
const card = (url: string): MessageToken => ({ type: 'link-embed', url });
const image = (url: string, more = {}): MessageToken => ({ type: 'image-embed', url, ...more });

test.each<[string, string, MessageToken[]]>([
  ['a message without the spaces around it', ' \n a \n', [text('a')]],
  ['a link in a sentence', 'see https://a.example/b.', [text('see '), link('https://a.example/b'), text('.')]],
  [
    'a link at the end of a line as a card',
    'see https://a.example/b \nand',
    [text('see '), card('https://a.example/b'), text(' \nand')],
  ],
  [
    'a link before code',
    'https://a.example/b `c`',
    [link('https://a.example/b'), text(' '), { type: 'inline-code', code: 'c' }],
  ],
  [
    'a link that contains and is enclosed by brackets',
    '(https://a.example/b_(c))',
    [text('('), link('https://a.example/b_(c)'), text(')')],
  ],
  ['an incomplete link with its final dot', 'https://a.', [card('https://a.')]],
  ['a link without its tracking parameters', 'https://a.example/?utm_x=1&b=2', [card('https://a.example/?b=2')]],
  ['links without a scheme', 'a.com a.com/b c.txt/d', [text('a.com '), link('https://a.com/b'), text(' c.txt/d')]],
  [
    'a link in angle brackets without a preview',
    'a <https://a.example/b.png> c',
    [text('a '), link('https://a.example/b.png'), text(' c')],
  ],
  [
    'a link with a host name before the “@” as text',
    'https://bank.example@evil.example/',
    [text('https://bank.example@evil.example/')],
  ],
  ['an invalid link as text', 'https://[/a.png', [text('https://[/a.png')]],
  [
    'pictures',
    'a \n https://a.example/b.png\nhttps://a.example/c.JPG?d e',
    [text('a'), image('https://a.example/b.png'), image('https://a.example/c.JPG?d'), text('e')],
  ],
  [
    'markdown images',
    '![](https://a.example/b) ![c](https://a.example/d.png)',
    [image('https://a.example/b'), image('https://a.example/d.png')],
  ],
  [
    'links to hosts whose names contain a file format',
    'https://www.gifts.example/ https://a.webmd.example/b',
    [link('https://www.gifts.example/'), text(' '), card('https://a.webmd.example/b')],
  ],
  ['a video', 'https://a.example/b.mp4', [{ type: 'media-embed', url: 'https://a.example/b.mp4', mime: 'video/mp4' }]],
  [
    'a markdown link with a misleading text as two links',
    '[bank.com/a](https://evil.example/?utm_a=1)',
    [text('['), link('https://bank.com/a'), text(']('), link('https://evil.example/'), text(')')],
  ],
  ['a markdown link', '[a](https://a.example/)', [{ type: 'md-link', text: 'a', url: 'https://a.example/' }]],
  [
    'people',
    `nostr:${npubEncode(ANA)} @${nprofileEncode({ pubkey: ANA })} ${APP}/${npubEncode(ANA)}`,
    [
      { type: 'mention', pubkey: ANA },
      text(' '),
      { type: 'mention', pubkey: ANA },
      text(' '),
      { type: 'mention', pubkey: ANA },
    ],
  ],
  [
    'an npub with a wrong letter as text',
    `${npubEncode(ANA).slice(0, -1)}q`,
    [text(`${npubEncode(ANA).slice(0, -1)}q`)],
  ],
  ['events', `a ${noteEncode(EVENT)} b`, [text('a'), { type: 'nevent-embed', eventId: EVENT }, text('b')]],
  [
    'a link to an event on any website',
    `see https://b.example/e/${neventEncode({ id: EVENT, author: ANA })}/#c now`,
    [
      text('see'),
      {
        type: 'nevent-embed',
        eventId: EVENT,
        relays: [],
        author: ANA,
        sourceUrl: `https://b.example/e/${neventEncode({ id: EVENT, author: ANA })}/#c`,
      },
      text('now'),
    ],
  ],
  [
    'hashtags',
    'a#1 #dev-ops- #- #über',
    [
      text('a'),
      { type: 'hashtag', tag: '1', raw: '#1' },
      text(' '),
      { type: 'hashtag', tag: 'dev-ops', raw: '#dev-ops' },
      text('- #- '),
      { type: 'hashtag', tag: 'über', raw: '#über' },
    ],
  ],
  ['a Lightning invoice', 'LIGHTNING:LNBC1QQ!', [{ type: 'lightning-invoice', invoice: 'lnbc1qq' }, text('!')]],
  [
    'a magnet link, but no unknown schemes',
    'magnet:?xt=urn:btih:ab, nsite://x javascript:alert(1)',
    [{ type: 'magnet-link', url: 'magnet:?xt=urn:btih:ab' }, text(', nsite://x javascript:alert(1)')],
  ],
  ['a relay URL', 'wss://relay.example/ a', [{ type: 'relay-link', url: 'wss://relay.example/' }, text(' a')]],
  [
    'formulas',
    'a $x$\n$$\ny\n$$',
    [
      text('a '),
      { type: 'math', latex: 'x', raw: '$x$', display: false },
      { type: 'math', latex: '\ny\n', raw: '$$\ny\n$$', display: true },
    ],
  ],
  [
    'blocks',
    '# a\n- b #c\n> `d`',
    [
      { type: 'heading', level: 1, tokens: [text('a')] },
      { type: 'list', ordered: false, start: 1, items: [[text('b '), { type: 'hashtag', tag: 'c', raw: '#c' }]] },
      { type: 'quote', tokens: [{ type: 'inline-code', code: 'd' }] },
    ],
  ],
  [
    'images and events inside a quote',
    `> see https://a.example/b.png or nostr:${noteEncode(EVENT)} now`,
    [
      {
        type: 'quote',
        tokens: [
          text('see '),
          { type: 'image-embed', url: 'https://a.example/b.png' },
          text(' or '),
          { type: 'nevent-embed', eventId: EVENT },
          text(' now'),
        ],
      },
    ],
  ],
  ['text without its right-to-left override', 'a \u202Emoc.knab\u202C', [text('a moc.knab\u202C')]],
])('tokenizeContent reads %s', (_, content, tokens) => expect(tokenize(content)).toEqual(tokens));

test.each<[string, string, MessageToken[]]>([
  [
    'a link to a channel',
    `${APP}/c/x/y?a#b`,
    [
      {
        type: 'self-chat-embed',
        url: `${APP}/c/x/y?a#b`,
        route: { kind: 'tavrine', communityId: 'x', channelId: 'y' },
        path: '/c/x/y?a#b',
      },
    ],
  ],
  ['a link to a chat in a sentence', `${APP}/dm !`, [{ type: 'self-link', url: `${APP}/dm`, path: '/dm' }, text(' !')]],
  ['a link to a page that is not a chat', `${APP}/terms`, [card(`${APP}/terms`)]],
  [
    'a gift link',
    `https://b.example/gift/${npubEncode(ANA)}/`,
    [{ type: 'gift-embed', url: `https://b.example/gift/${npubEncode(ANA)}/`, from: ANA }],
  ],
  ['an invite link', INVITE, [{ type: 'invite-embed', url: INVITE }]],
  [
    'invite links in a sentence',
    `join ${INVITE} or ${INVITE} today`,
    [text('join '), link(INVITE), text(' or '), link(INVITE), text(' today'), { type: 'invite-embed', url: INVITE }],
  ],
  [
    'an invite link to a server',
    'https://velk.example/invite/ab%20c',
    [{ type: 'velk-invite-embed', url: 'https://velk.example/invite/ab%20c' }],
  ],
  [
    'a group address',
    "wss://Relay.example'a%2Fb?invite=x",
    [
      {
        type: 'group-invite-embed',
        url: "wss://Relay.example'a%2Fb?invite=x",
        group: { relay: RELAY, groupId: 'a/b', inviteCode: 'x' },
      },
    ],
  ],
  [
    'a group address in a sentence',
    "wss://relay.example'a?code=x y",
    [{ type: 'self-link', url: "wss://relay.example'a?code=x", path: '/s/relay.example/a?invite=x' }, text(' y')],
  ],
])('tokenizeContent reads %s', (_, content, tokens) => expect(tokenize(content)).toEqual(tokens));

test('a group id keeps its invite code, but not the punctuation after it', () => {
  const id = naddrEncode({ kind: 39000, pubkey: ANA, identifier: 'g', relays: ['relay.example'] });
  const group = { relay: RELAY, groupId: 'g' };
  expect(tokenize(`nostr:${id}?invite=a%20b... so`)).toEqual([
    { type: 'group-invite-embed', url: `nostr:${id}?invite=a%20b`, group: { ...group, inviteCode: 'a b' } },
    text('... so'),
  ]);
  expect(tokenize(id)).toEqual([{ type: 'group-invite-embed', url: id, group }]);
});

test('without RELAY_GROUPS, group addresses stay text, and server invites are plain links', async () => {
  vi.resetModules();
  vi.stubGlobal('ENV', {});
  const { tokenizeContent: tokenizeThere } = await import('./tokenize-content.ts');
  const read = (content: string) =>
    tokenizeThere({ id: EVENT, pubkey: ANA, kind: 9, tags: [], content }, undefined, false, true);
  const url = 'https://velk.example/invite/abc';
  expect(read(`see ${url}\n\nso`)).toEqual([text('see '), card(url), text('\n\nso')]);
  const id = naddrEncode({ kind: 39000, pubkey: ANA, identifier: 'g', relays: ['relay.example'] });
  for (const address of ["wss://relay.example'a", `nostr:${id}`]) expect(read(address)).toEqual([text(address)]);
});

test('imeta tags determine the type and the metadata of a URL', () => {
  const tags = [
    ['imeta', 'url https://a.example/1', 'm application/pdf', 'name \u202Efdp.exe', 'size 12', 'fallback javascript:1'],
    [
      'imeta',
      'url https://a.example/2?utm_a=1',
      'm image/png',
      'alt b',
      'thumb https://a.example/t',
      'content-warning',
    ],
    ['imeta', 'url https://a.example/3', 'm application/octet-stream', 'name c.MP3'],
    ['imeta', 'url https://A.example/4', 'webxdc topic'],
    ['imeta', 'url javascript:alert(1)', 'm image/png'],
  ];
  const file: MessageToken = {
    type: 'file-embed',
    url: 'https://a.example/1',
    mime: 'application/pdf',
    name: 'fdp.exe',
    size: 12,
    fallbacks: [],
  };
  const picture = image('https://a.example/2?utm_a=1', {
    mime: 'image/png',
    alt: 'b',
    spoiler: true,
    thumb: 'https://a.example/t',
  });
  expect(tokenize('a https://a.example/2?utm_a=1\nhttps://a.example/1', tags)).toEqual([
    text('a'),
    picture,
    file,
    { type: 'media-embed', url: 'https://a.example/3', mime: 'audio/mpeg', name: 'c.MP3' },
    { type: 'media-embed', url: 'https://a.example/4', mime: 'application/vnd.webxdc+zip', topic: 'topic' },
  ]);
  expect(tokenize('https://a.example/1', tags, 7)).toEqual([card('https://a.example/1')]);
});

test('a file message becomes its file, with the encryption from its tags', () => {
  const tags = [
    ['file-type', 'image/webp'],
    ['encryption-algorithm', 'aes-gcm'],
    ['decryption-key', 'ab'],
    ['decryption-nonce', 'cd'],
  ];
  expect(tokenize('https://a.example/1 ', tags, 15)).toEqual([
    image('https://a.example/1', { mime: 'image/webp', encryption: { algorithm: 'aes-gcm', key: 'ab', nonce: 'cd' } }),
  ]);
});

test('a q tag adds the relay and author of a quoted event, unless its id contains them', () => {
  const tags = [['q', EVENT, 'wss://a.example', ANA]];
  const quoted = { type: 'nevent-embed', eventId: EVENT, relays: ['wss://a.example'], author: ANA };
  expect(tokenize(noteEncode(EVENT), tags)).toEqual([quoted]);
  const known = neventEncode({ id: EVENT, relays: ['wss://b.example'], author: EVENT });
  expect(tokenize(known, tags)).toEqual([{ ...quoted, relays: ['wss://b.example'], author: EVENT }]);
});

test('tokenizeContent caches the tokens of a message until its content changes', () => {
  const event = { id: EVENT, pubkey: ANA, kind: 9, tags: [], content: '#### a' };
  const tokens = tokenizeContent(event, undefined, false, true);
  expect(tokenizeContent({ ...event }, undefined, false, true)).toBe(tokens);
  expect(tokenizeContent({ ...event, content: 'b' }, undefined, false, true)).toEqual([text('b')]);
  expect(tokenizeContent(event, 'c', false, true)).toEqual([text('c')]);
  expect(tokenizeContent(event, undefined, true, true)[0]?.type).toBe('heading');
});

test('a link with a rare domain is recognised once the full suffix list has loaded', async () => {
  const read = () =>
    tokenizeContent({ id: EVENT, pubkey: ANA, kind: 9, tags: [], content: 'a.photography/b' }, undefined, false, true);
  const early = read();
  expect([early, areOutdatedTokens(early)]).toEqual([[text('a.photography/b')], false]);
  await loadPublicSuffixes();
  expect([read(), areOutdatedTokens(early), areOutdatedTokens(read())]).toEqual([
    [card('https://a.photography/b')],
    true,
    false,
  ]);
});
