import { expect, test, vi } from 'vitest';
import { safeNaddrEncode, safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { parseGitRepository } from '../model/git-repository.ts';
import { parseRepositoryInput } from './parse-repository-input.ts';
import { rankRepositoryMatches } from './repository-directory.ts';

const KEY = 'a'.repeat(64);
const NPUB = safeNpubEncode(KEY)!;
const naddr = (kind: number) =>
  safeNaddrEncode({ kind, pubkey: KEY, identifier: 'boats', relays: ['wss://relay.example/', 'https://x.example'] })!;

test.each([
  ['an naddr', naddr(30_617), 'boats', ['wss://relay.example']],
  ['a git remote', `nostr://${NPUB}/boats`, 'boats', []],
  [
    'a git remote with a relay',
    ` nostr://${NPUB}/relay.example/small%20boats `,
    'small boats',
    ['wss://relay.example'],
  ],
])('parseRepositoryInput reads %s', async (_, text, identifier, relayHints) =>
  expect(await parseRepositoryInput(text)).toMatchObject({ address: { owner: KEY, identifier }, relayHints }),
);

test.each([
  ['', 'Enter a repository address.'],
  [naddr(30_023), 'Only kind-30617 repository addresses are supported.'],
  ['naddr1nonsense', 'Invalid repository address.'],
  [NPUB, 'Enter an naddr or nostr:// repository address.'],
  [`nostr://${NPUB}:80/boats`, 'Invalid nostr:// repository address.'],
  [`nostr://${NPUB}/boats?x`, 'Invalid nostr:// repository address.'],
  [`nostr://${NPUB}/a/b/c`, 'Repository identifier is required.'],
  [`nostr://${NPUB}/%E0`, 'Repository identifier is invalid.'],
  ['nostr://npub1nonsense/boats', 'Repository owner is not a valid npub.'],
  ['nostr://example.org/boats', 'Repository owner must be an npub or verified NIP-05 address.'],
])('parseRepositoryInput rejects %j', (text, reason) => expect(parseRepositoryInput(text)).rejects.toThrow(reason));

test('parseRepositoryInput looks up an owner by name and domain', async () => {
  const fetch = vi.fn<typeof globalThis.fetch>(async () => Response.json({ names: { ana: KEY } }));
  vi.stubGlobal('fetch', fetch);
  expect((await parseRepositoryInput('nostr://ana@example.org/boats')).address.owner).toBe(KEY);
  vi.unstubAllGlobals();
});

test('rankRepositoryMatches sorts names before descriptions, then newest first', () => {
  const repositories = [
    ['far', 'old boats', 1],
    ['boats', '', 2],
    ['boats-2', '', 3],
    ['my-boats', '', 4],
    ['boats-3', '', 5],
    ['cars', '', 6],
  ].flatMap(([identifier, description, created_at]) => {
    const tags = [
      ['d', String(identifier)],
      ['description', String(description)],
    ];
    const event = { id: '', pubkey: KEY, kind: 30_617, content: '', tags, created_at: Number(created_at) };
    return parseGitRepository(event) ?? [];
  });
  const found = rankRepositoryMatches(repositories, ' Boats ');
  expect(found.map(({ identifier }) => identifier)).toEqual(['boats', 'boats-3', 'boats-2', 'my-boats', 'far']);
});
