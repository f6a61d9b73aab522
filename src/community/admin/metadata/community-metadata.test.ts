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
  ['blanks are no description', { name: ' Port ', description: '  ' }, { name: 'Port' }],
  ['a picture goes alone', { icon: null }, { icon: undefined }],
  ['what is empty goes', { av_brokers: [], message_expiration: 0.5, custom: { a: undefined } }, {}],
  ['what is new comes', { message_expiration: 60.9, custom: { a: 1 } }, { message_expiration: 60, custom: { a: 1 } }],
  [
    'tags that stand for others',
    { hashtagAliases: { music: ['musik'] } },
    { custom: { [HASHTAG_ALIASES_KEY]: { music: ['musik'] } } },
  ],
])('%s, and the rest stays', (_, patch, changes) => {
  expect(patchMetadata(base, patch)).toEqual({ ...base, ...changes });
});

test('hashtags that readers would leave out are not written', () => {
  expect(() => patchMetadata(base, { hashtagAliases: { music: ['musik', '#Musik'] } })).toThrow('Invalid hashtag');
  const groups = { go: ['golang'], code: ['go'], 'a--b': ['c'], music: ['＃Musik', 'musik'], sea: 'ocean' };
  const aliases = readHashtagAliases({ ...base, custom: { [HASHTAG_ALIASES_KEY]: groups } });
  expect(aliases).toEqual({ go: ['golang'] });
  const tags = ['#GoLang', 'boats', 'a--b'].map((tag) => hashtagAliasGroup(tag, aliases));
  expect(tags).toEqual([['go', 'golang'], ['boats'], []]);
});

test('new relays are told to the former ones as well', async () => {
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
