import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { CommunityMetadata } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { foldControlFromStore } from '#src/community/sync/control/fold-control.ts';
import { openOwnerDevice } from '#src/community/sync/control/owner-device.fixture.ts';
import { HASHTAG_ALIASES_KEY, hashtagAliasGroup, readHashtagAliases } from './hashtag-aliases.ts';
import { patchMetadata, updateCommunityMetadata } from './update-community-metadata.ts';

const picture = { url: 'https://media.example/a', key: '1', nonce: '2', hash: '3' };
const base: CommunityMetadata = {
  name: 'Harbour',
  relays: ['wss://a.example'],
  icon: picture,
  banner: picture,
  motto: 'x',
};

test.each([
  ['removes spaces and an empty description', { name: ' Port ', description: '  ' }, { name: 'Port' }],
  ['removes the icon without the banner', { icon: null }, { icon: undefined }],
  ['drops empty values', { av_brokers: [], message_expiration: 0.5, custom: { a: undefined } }, {}],
  ['adds new values', { message_expiration: 60.9, custom: { a: 1 } }, { message_expiration: 60, custom: { a: 1 } }],
  [
    'stores hashtag aliases as a custom field',
    { hashtagAliases: { music: ['musik'] } },
    { custom: { [HASHTAG_ALIASES_KEY]: { music: ['musik'] } } },
  ],
])('patchMetadata %s', (_, patch, changes) => {
  expect(patchMetadata(base, patch)).toEqual({ ...base, ...changes });
});

test('patchMetadata rejects invalid hashtag aliases, and readHashtagAliases skips them', () => {
  expect(() => patchMetadata(base, { hashtagAliases: { music: ['musik', '#Musik'] } })).toThrow('Invalid hashtag');
  const groups = { go: ['golang'], code: ['go'], 'a--b': ['c'], music: ['＃Musik', 'musik'], sea: 'ocean' };
  const aliases = readHashtagAliases({ ...base, custom: { [HASHTAG_ALIASES_KEY]: groups } });
  expect(aliases).toEqual({ go: ['golang'] });
  const tags = ['#GoLang', 'boats', 'a--b'].map((tag) => hashtagAliasGroup(tag, aliases));
  expect(tags).toEqual([['go', 'golang'], ['boats'], []]);
});

test('a change of relays is also published on the former relays', async () => {
  const owner = newMember();
  const { close, community, pool, relays } = await openOwnerDevice(owner.pubkey);
  const user = { method: 'nsec', pubkey: owner.pubkey, signer: new SecretKeySigner(owner.sk) } as const;
  const [former, next] = relays;
  const access = { pool, user, community: { ...community, relays: [former.url] } };
  await updateCommunityMetadata(access, { relays: [next.url] });
  await updateCommunityMetadata(access, { name: 'Port' });
  expect([former.events.length, next.events.length]).toEqual([2, 1]);
  expect((await foldControlFromStore(community)).metadata).toEqual({ name: 'Port', relays: [next.url] });
  await close();
});
