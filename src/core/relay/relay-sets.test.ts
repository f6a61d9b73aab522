import { expect, test } from 'vitest';
import { DEFAULT_APP_CONFIG } from '../config/app-config.ts';
import { planRelaySets, requestRelays } from './relay-sets.ts';

const config = {
  ...DEFAULT_APP_CONFIG,
  useUserRelays: true,
  appRelays: ['wss://app.example'],
  broadcastRelays: ['wss://broadcast.example'],
  searchRelays: ['wss://search.example'],
  relayMetadata: {
    updatedAt: 1,
    relays: [
      { url: 'wss://read.example', read: true, write: false },
      { url: 'wss://write.example/', read: false, write: true },
    ],
  },
};
const sets = planRelaySets(config, 'a'.repeat(64), ['groups.example', 'wss://app.example/']);
const [app, groups, read, write] = ['app', 'groups', 'read', 'write'].map((name) => `wss://${name}.example`);

test('events are sent to the write relays, the group servers and the broadcast relays', () =>
  expect(sets.poolWriteRelays).toEqual([app, groups, write, 'wss://broadcast.example']));

test.each([
  ['notes', [{ kinds: [1] }], [app, read, write]],
  ['events of any kind', [{ kinds: [1] }, { ids: [] }], [app, groups, read, write]],
  ['the group list', [{ kinds: [10_009] }], [app, groups, read, write]],
  ['words', [{ kinds: [0], search: 'ana' }], ['wss://search.example']],
])('requestRelays selects the relays to ask for %s', (_, filters, relays) =>
  expect(requestRelays(sets, filters)).toEqual(relays),
);

test('requestRelays falls back to all read relays if the settings leave none', () => {
  const bare = planRelaySets({ ...config, useAppRelays: false, useUserRelays: false, searchRelays: [] }, undefined, [
    'groups.example',
  ]);
  expect(requestRelays(bare, [{ kinds: [1] }])).toEqual([groups]);
  expect(requestRelays(bare, [{ search: 'ana' }])).toEqual([groups]);
});
