import { base64urlnopad } from '@scure/base';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { naddrEncode } from 'nostr-tools/nip19';
import { finalizeEvent } from 'nostr-tools/pure';
import { beforeEach, describe, expect, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { DEFAULT_RELAYS } from '#src/core/config/relays.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { encryptForStream } from '../codec/stream-cipher.ts';
import { communityIdOf } from '../keys/entity-ids.ts';
import { deriveInviteKey } from '../keys/stream-keys.ts';
import {
  buildInviteBundleEvent,
  buildInviteBundleEvents,
  buildInviteRevocationEvent,
  openInviteBundle,
} from './bundle-events.ts';
import { heldKeyState, newChannelsInBundle } from './channels-in-bundle.ts';
import {
  emptyCreatorInviteList,
  expirySeconds,
  inviteTombstoneOf,
  liveLinkSigners,
  mergeCreatorInviteLists,
  pruneExpiredInvites,
} from './creator-invite-list.ts';
import {
  buildDirectInviteRumor,
  parseDirectInviteBundle,
  sealDirectInvite,
  unwrapDirectInvite,
  wrapDirectInvite,
} from './direct-invite.ts';
import { decodeInviteFragment, encodeInviteFragment } from './invite-fragment.ts';
import { buildInviteLink, parseInviteLink, rebaseInviteUrl } from './invite-link.ts';
import { isInviteLink } from '#src/shell/routes/invite-address.ts';
import { newLinkKeyPair } from './invite-secrets.ts';
import type { InviteBundle, InviteLinkEntry } from './types.ts';
import { validateInviteBundle } from './validate-invite-bundle.ts';

const OWNER = '1'.repeat(64);
const SALT = '2'.repeat(64);
const ROOT = 'ab'.repeat(32);
const COMMUNITY_ID = bytesToHex(communityIdOf(hexToBytes(OWNER), hexToBytes(SALT)));
const TOKEN = new Uint8Array(16).fill(0xa5);

const sent = {
  community_id: COMMUNITY_ID,
  owner: OWNER,
  owner_salt: SALT,
  community_root: ROOT,
  root_epoch: 3,
  channels: [],
  relays: ['wss://one.example'],
  name: 'Harbour',
};
const bundle: InviteBundle = sent;
const channel = (id: string, epoch = 1, key = 'cd'.repeat(32)) => ({ id: id.repeat(64), key, epoch, name: id });

let link: ReturnType<typeof newLinkKeyPair>;
beforeEach(() => {
  link = newLinkKeyPair();
});

describe('validateInviteBundle', () => {
  test.each<[string, object, Partial<InviteBundle>]>([
    [
      'at most five different relays',
      { relays: ['a', 'b', 'a', '', 7, 'c', 'd', 'e', 'f'] },
      { relays: ['a', 'b', 'c', 'd', 'e'] },
    ],
    ['no relays if they are not a list', { relays: 'wss://one.example' }, { relays: [] }],
    ['ids in lower case', { community_id: COMMUNITY_ID.toUpperCase() }, { community_id: COMMUNITY_ID }],
    [
      'whole characters when it truncates a description',
      { description: `${'x'.repeat(498)}€uro` },
      { description: 'x'.repeat(498) },
    ],
    ['unknown fields', { mood: 'calm' }, { mood: 'calm' }],
    ['256 channels', { channels: Array(256).fill(channel('c')) }, { channels: Array(256).fill(channel('c')) }],
  ])('keeps %s', (_, change, kept) => expect(validateInviteBundle({ ...sent, ...change })).toMatchObject(kept));

  test('replaces an invalid name and drops other invalid texts', () => {
    const hostile = { name: { toString: 1 }, label: 5, description: ['x'], expires_at: 'never', icon: 'javascript:' };
    const channels = [{ ...channel('c'), name: null }];
    expect(validateInviteBundle({ ...sent, ...hostile, channels })).toEqual({
      ...bundle,
      name: '',
      channels: [{ ...channel('c'), name: '' }],
    });
  });

  test.each<[string, unknown, string, string]>([
    ['257 channels', { channels: Array(257).fill(channel('c')) }, 'bounds', 'bundle carries 257 channels (cap 256)'],
    ['a root that is not text', { community_root: 5 }, 'bad-bundle', 'wrong types'],
    ['a negative epoch', { root_epoch: -1 }, 'bad-bundle', 'wrong types'],
    ['a control address that is not text', { control_pk: 5 }, 'bad-bundle', 'wrong types'],
    ['a channel that is null', { channels: [null] }, 'bad-bundle', 'wrong types'],
    ['an owner who does not match the community id', { owner: '3'.repeat(64) }, 'owner-mismatch', 'does not reproduce'],
    ['a community id that is not text', { community_id: 7 }, 'owner-mismatch', 'does not reproduce'],
  ])('rejects %s', (_, change, code, message) => {
    expect(() => validateInviteBundle(Object.assign({}, sent, change))).toThrow(
      expect.objectContaining({ code, message: expect.stringContaining(message) }),
    );
  });
});

describe('an invite link’s event', () => {
  const signed = (content: string, tags = [['vsk', '6']], kind = 33_301): NostrEvent =>
    finalizeEvent({ kind, content, tags, created_at: nowSeconds() }, link.sk);
  const encrypted = (text: string) => encryptForStream(deriveInviteKey(TOKEN), text);
  const open = (event: NostrEvent, atMs = nowMs()) => openInviteBundle(event, link.pk, TOKEN, atMs);

  test('opens with the token until it expires', async () => {
    const event = await buildInviteBundleEvent({ ...bundle, expires_at: 5_000 }, TOKEN, link.sk, nowSeconds());
    expect(event).toMatchObject({
      kind: 33_301,
      pubkey: link.pk,
      tags: [
        ['d', ''],
        ['vsk', '6'],
      ],
    });
    expect(open(event, 5_000)).toEqual({ ...bundle, expires_at: 5_000 });
    expect(() => open(event, 5_001)).toThrow(expect.objectContaining({ code: 'expired' }));
  });

  test.each<[string, () => NostrEvent | Promise<NostrEvent>, string, string]>([
    ['revoked', () => buildInviteRevocationEvent(link.sk, nowSeconds() + 1), 'revoked', 'has been revoked'],
    [
      'signed by another link',
      () => buildInviteBundleEvent(bundle, TOKEN, newLinkKeyPair().sk, nowSeconds()),
      'bad-bundle',
      'not a valid',
    ],
    ['of another kind', () => signed('', undefined, 1), 'bad-bundle', 'not a valid invite bundle event'],
    [
      'changed after it was signed',
      () => ({ ...signed(''), content: 'x' }),
      'bad-bundle',
      'not a valid invite bundle event',
    ],
    ['missing its marker', () => signed('', []), 'bad-bundle', 'unknown bundle marker: '],
    ['marked with an unknown marker', () => signed('', [['vsk', '7']]), 'bad-bundle', 'unknown bundle marker: 7'],
    ['encrypted for another token', () => signed('x'.repeat(140)), 'bad-bundle', 'bundle decrypt: '],
    ['not a JSON object', () => signed(encrypted('[]')), 'bad-bundle', 'wrong types'],
  ])('is rejected if it is %s', async (_, make, code, message) => {
    const event = await make();
    expect(() => open(event)).toThrow(expect.objectContaining({ code, message: expect.stringContaining(message) }));
  });

  test('is not quoted in the error if its content is invalid', () => {
    expect(() => open(signed(encrypted(`{${ROOT}`)))).toThrow(/^bundle decrypt: not JSON$/);
  });

  test('is built for each link with its own expiry and label', async () => {
    const entry = { token: '0a'.repeat(16), signer_sk: bytesToHex(link.sk), community_id: COMMUNITY_ID, url: '' };
    const entries: InviteLinkEntry[] = [
      { ...entry, signer_sk: 'no key', created_at: 1 },
      { ...entry, created_at: 1, expires_at: 99_999_999_999, label: 'Quay' },
    ];
    const events = await buildInviteBundleEvents(bundle, entries, nowSeconds());
    expect(events).toHaveLength(1);
    const opened = openInviteBundle(events[0]!, link.pk, hexToBytes(entry.token), nowMs());
    expect(opened).toEqual({ ...bundle, expires_at: 99_999_999_999_000, label: 'Quay' });
  });
});

describe('the fragment of an invite link', () => {
  const [first = '', second = '', third = '', fourth = ''] = DEFAULT_RELAYS;

  test.each<[string, readonly string[], number[], readonly string[]]>([
    ['the built-in relays', DEFAULT_RELAYS, [4, 1], DEFAULT_RELAYS],
    ['no relays', [], [4, 0, 0], []],
    ['three of four relays', [second, first, third, fourth], [4, 0, 3, 2, 1, 3], [second, first, third]],
    ['a relay host with a path', ['wss://a.b/c'], [4, 0, 1, 0, 5, ...Buffer.from('a.b/c')], ['wss://a.b/c']],
    ['a relay with another scheme', ['ws://a.b'], [4, 0, 1, 255, 8, ...Buffer.from('ws://a.b')], ['ws://a.b']],
  ])('encodes and decodes %s', (_, relays, head, read) => {
    const fragment = encodeInviteFragment(TOKEN, relays);
    expect([...base64urlnopad.decode(fragment)]).toEqual([...head, ...TOKEN]);
    expect(decodeInviteFragment(` ${fragment}\n`)).toEqual({ token: TOKEN, relays: read });
  });

  test('is read without relays whose code is unknown', () => {
    expect(decodeInviteFragment(base64urlnopad.encode(Uint8Array.of(4, 2, 2, 7, 1, ...TOKEN))).relays).toEqual([first]);
  });

  test.each<[string, number[] | string]>([
    ['fragment is not base64url', 'ä'],
    ['fragment truncated', [4]],
    ['fragment truncated', [4, 1, ...TOKEN.slice(1)]],
    ['fragment truncated', [4, 0, 1, 0, 200, 1]],
    ['legacy invite format (version 3)', [3, 1, ...TOKEN]],
    ['invite format 5 is newer than this client', [5, 1, ...TOKEN]],
    ['too many bootstrap relays', [4, 0, 4, 1, 2, 3, 4, ...TOKEN]],
    ['trailing bytes in fragment', [4, 1, ...TOKEN, 0]],
  ])('is rejected by the decoder: %s', (message, bytes) => {
    const text = typeof bytes === 'string' ? bytes : base64urlnopad.encode(Uint8Array.from(bytes));
    expect(() => decodeInviteFragment(text)).toThrow(expect.objectContaining({ code: 'bad-fragment', message }));
  });

  test.each<[string, Uint8Array, string]>([
    ['token must be 16 bytes', TOKEN.slice(1), first],
    ['relay host too long', TOKEN, `wss://${'x'.repeat(256)}`],
    ['relay URL too long', TOKEN, `ws://${'x'.repeat(251)}`],
  ])('is rejected by the encoder: %s', (message, token, relay) => {
    expect(() => encodeInviteFragment(token, [relay])).toThrow(
      expect.objectContaining({ code: 'bad-fragment', message }),
    );
  });
});

describe('an invite link', () => {
  const signer = '5'.repeat(64);
  const url = buildInviteLink('https://ostrel.example/', signer, TOKEN, ['wss://one.example']);
  const naddr = url.slice(url.indexOf('naddr1'), url.indexOf('#'));
  const fragment = url.slice(url.indexOf('#'));
  const otherNaddr = (kind: number, identifier: string) => naddrEncode({ kind, identifier, pubkey: signer });

  test.each<[string, string]>([
    ['as it was built', url],
    ['from another site, with a slash and spaces', ` http://other.example/invite/${naddr}/${fragment} `],
    ['with an app:// address', `app://ostrel/invite/${naddr}${fragment}`],
    ['without its site', ` ${naddr}${fragment}`],
  ])('is parsed %s', (_, text) => {
    expect(parseInviteLink(text)).toEqual({
      linkSigner: signer,
      token: TOKEN,
      bootstrapRelays: ['wss://one.example'],
      naddr,
    });
    expect(isInviteLink(text)).toBe(true);
  });

  test.each<[string, string, boolean]>([
    ['a damaged fragment', `https://ostrel.example/invite/${naddr}#AAAA`, true],
    ['no fragment', naddr, true],
    ['no host', `/invite/${naddr}${fragment}`, false],
    ['another path', `https://ostrel.example/i/${naddr}${fragment}`, false],
    ['a path that cannot be decoded', `https://ostrel.example/invite/%E0%A4%A${fragment}`, false],
    ['the address of another event kind', `${otherNaddr(30_023, '')}${fragment}`, false],
    ['an event identifier', `${otherNaddr(33_301, 'x')}${fragment}`, false],
  ])('is rejected with %s', (_, text, isMeantAsInvite) => {
    expect([parseInviteLink(text), isInviteLink(text)]).toEqual([undefined, isMeantAsInvite]);
  });

  test('moves from an app:// address to the public site', () => {
    expect(rebaseInviteUrl('https://ostrel.example/', `app://x/invite/${naddr}${fragment}`)).toBe(
      `https://ostrel.example/invite/${naddr}${fragment}`,
    );
    expect(rebaseInviteUrl('https://ostrel.example', 'HTTPS://other.example/invite/x')).toMatch(/^HTTPS:/);
  });
});

describe('a direct invite', () => {
  const sender = newLinkKeyPair();
  const recipient = newLinkKeyPair();
  const to = recipient.pk as Pubkey;
  const rumor = () => buildDirectInviteRumor(bundle, sender.pk as Pubkey, nowSeconds());
  const seal = () => sealDirectInvite(rumor(), to, new SecretKeySigner(sender.sk));
  const unwrap = (wrap: NostrEvent) => unwrapDirectInvite(wrap, to, new SecretKeySigner(recipient.sk));

  test('opens only for its recipient', async () => {
    const wrap = await wrapDirectInvite(await seal(), to, { expiresAtMs: 9_999_999_999_999 });
    expect(wrap.tags).toEqual([
      ['p', to],
      ['k', '3313'],
      ['expiration', '9999999999'],
    ]);
    expect(wrap.created_at).toBeGreaterThan(nowSeconds() - 172_801);
    const opened = await unwrap(wrap);
    expect(opened?.sender).toBe(sender.pk);
    expect(parseDirectInviteBundle(opened!.rumor.kind, opened!.rumor.content)).toEqual(bundle);
    expect(await unwrapDirectInvite(wrap, sender.pk as Pubkey, new SecretKeySigner(sender.sk))).toBeUndefined();
  });

  test.each<[string, () => Promise<NostrEvent>]>([
    ['a seal of another kind', async () => finalizeEvent({ ...(await seal()), kind: 14 }, sender.sk)],
    ['a changed seal', async () => ({ ...(await seal()), created_at: 5 })],
    [
      'a message by another author than its seal',
      async () => {
        const content = await new SecretKeySigner(link.sk).nip44.encrypt(to, JSON.stringify(rumor()));
        return finalizeEvent({ kind: 13, content, tags: [], created_at: 5 }, link.sk);
      },
    ],
  ])('is rejected with %s', async (_, makeSeal) => {
    expect(await unwrap(await wrapDirectInvite(await makeSeal(), to))).toBeUndefined();
  });

  test('is not sealed by another account than its sender', async () => {
    await expect(sealDirectInvite(rumor(), to, new SecretKeySigner(link.sk))).rejects.toThrow('does not match');
  });

  test.each<[string, number, string]>([
    ['another kind', 9, JSON.stringify(bundle)],
    ['content that is not JSON', 3313, 'hello'],
    ['an invalid name', 3313, JSON.stringify({ ...bundle, name: 5 })],
    ['an owner who does not match the community id', 3313, JSON.stringify({ ...bundle, owner: SALT })],
  ])('has no valid bundle with %s', (_, kind, content) =>
    expect(parseDirectInviteBundle(kind, content)).toBeUndefined(),
  );
});

test.each<[string, object, string[]]>([
  ['new channels and channels with a newer key', {}, ['a', 'b']],
  ['no channels if the root epochs differ', { root_epoch: 4 }, []],
  ['no channels if only the invite has a control address', { control_pk: OWNER }, []],
])('newChannelsInBundle returns %s', (_, change, ids) => {
  const held = heldKeyState({
    current: {
      community_root: ROOT.toUpperCase(),
      root_epoch: 3,
      channels: [channel('B', 1), channel('c', 2)],
    },
    channel_cuts: [channel('d', 5)],
  });
  const channels = [channel('A'), channel('b', 2), channel('c', 2), channel('d', 4), channel('e', 9, ROOT)];
  expect(newChannelsInBundle(held, { ...bundle, channels, ...change })).toEqual(ids.map((id) => id.repeat(64)));
});

describe('the invite links of an account', () => {
  const entry = (token: string, fields: Partial<InviteLinkEntry> = {}): InviteLinkEntry => ({
    token,
    signer_sk: '',
    community_id: COMMUNITY_ID,
    url: '',
    created_at: 1,
    ...fields,
  });

  test('merge from two devices, and a revoked link stays revoked', () => {
    const phone = { ...emptyCreatorInviteList, entries: [entry('b', { label: 'phone' }), entry('a')], later: 0 };
    const laptop = {
      entries: [entry('c'), entry('b', { label: 'laptop' })],
      tombstones: [inviteTombstoneOf(entry('a'))],
      later: 1,
    };
    const { entries, later, tombstones } = mergeCreatorInviteLists(phone, laptop);
    expect(entries).toEqual([entry('b', { label: 'phone' }), entry('c')]);
    expect([tombstones, later]).toEqual([[{ token: 'a', community_id: COMMUNITY_ID, epoch: 0 }], 1]);
  });

  test.each([
    [1_700_000_000_999, 1_700_000_000],
    [1_700_000_000, 1_700_000_000],
    [0, undefined],
    [-5, undefined],
    ['1700000000', undefined],
  ])('convert an expiry of %s to %s in seconds', (value, secs) => expect(expirySeconds(value)).toBe(secs));

  test('are removed once they have expired', () => {
    const list = { ...emptyCreatorInviteList, entries: [entry('a', { expires_at: 100 }), entry('b')] };
    expect(pruneExpiredInvites(list, 99)).toBe(list);
    expect(pruneExpiredInvites(list, 100).entries).toEqual([entry('b')]);
  });

  test('count as live if they belong to the community and have not expired', () => {
    const [live, past, elsewhere] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];
    const urlOf = (signer: string) => buildInviteLink('https://ostrel.example', signer, TOKEN, []);
    const entries = [
      entry('1', { url: urlOf(live) }),
      entry('2', { url: urlOf(past), expires_at: 5 }),
      entry('3', { url: urlOf(elsewhere), community_id: OWNER }),
    ];
    expect(liveLinkSigners([elsewhere, live, past], entries, COMMUNITY_ID, 10)).toEqual([live]);
    expect(liveLinkSigners([past], undefined, COMMUNITY_ID, 10)).toEqual([past]);
  });
});
