import { expect, test } from 'vitest';
import { parseRepositoryAddress } from '#src/core/nostr/repository-address.ts';
import { channelGitRepositories, normalizeChannelGitEntry } from './channel-git.ts';

const KEY = 'a'.repeat(64);
const address = `30617:${KEY}:boats:small`;
const entry = { address, relayHints: [], attachedAt: 10 };
const metadataWith = (repositories: unknown, more: object = {}) => ({
  name: 'Harbour',
  private: false,
  custom: { 'sarvik.git': { repositories, ...more }, colour: 'blue' },
});

test.each([
  ['another kind', `30618:${KEY}:x`],
  ['capitals', `30617:${KEY.toUpperCase()}:x`],
  ['no identifier', `30617:${KEY}:`],
])('parseRepositoryAddress rejects %s', (_, text) => expect(parseRepositoryAddress(text)).toBeUndefined());

test('parseRepositoryAddress returns a normalised coordinate', () => {
  expect(parseRepositoryAddress(` 0x7799:${KEY}:boats:small`)).toEqual({
    kind: 30617,
    owner: KEY,
    identifier: 'boats:small',
    coordinate: address,
  });
});

test.each([
  ['an entry that is text', { 'sarvik.git': 'x', colour: 'blue' }, { colour: 'blue' }],
  ['all custom fields if the only entry is invalid', { 'sarvik.git': [] }, undefined],
  ['an empty custom record', {}, undefined],
])('normalizeChannelGitEntry removes %s', (_, custom, left) => {
  const metadata = { name: 'Harbour', private: false };
  expect(normalizeChannelGitEntry({ ...metadata, custom })).toEqual(left ? { ...metadata, custom: left } : metadata);
});

test('normalizeChannelGitEntry sorts attachments, and drops duplicates, invalid entries and relays', () => {
  const detached = { ...entry, attachedAt: 5, detachedAt: 5 };
  const hints = [7, 'relay.example', ' WSS://Relay.Example/ ', 'wss://relay.example', 'https://relay.example'];
  const broken = [
    { ...entry, attachedAt: 1.5 },
    { ...entry, attachedAt: -1 },
    { ...entry, detachedAt: 9 },
    { ...entry, relayHints: 'x' },
    null,
  ];
  const read = normalizeChannelGitEntry(
    metadataWith([{ ...entry, relayHints: hints }, ...broken, entry, detached], { later: 1 }),
  );
  expect(read).toEqual(metadataWith([detached, { ...entry, relayHints: ['wss://relay.example'] }], { later: 1 }));
});

test('channelGitRepositories reads at most eight relay hints and 128 attachments', () => {
  const relayHints = [...Array(8).fill('x'), 'wss://relay.example'];
  const many = Array.from({ length: 130 }, (_, n) => ({ ...entry, relayHints, attachedAt: 200 - n }));
  const attachments = channelGitRepositories(metadataWith(many));
  expect([attachments.length, attachments[0]?.attachedAt, attachments[0]?.relayHints]).toEqual([128, 71, []]);
});
