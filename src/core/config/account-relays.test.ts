import { expect, test } from 'vitest';
import {
  accountReadRelays,
  accountWriteRelays,
  allAccountRelays,
  broadcastRelaysOf,
  dmRelaysOf,
  selfStateRelays,
} from './account-relays.ts';

const settings = {
  appRelays: ['wss://app.example/'],
  broadcastRelays: ['cast.example'],
  dmRelays: ['wss://dm.example', 'wss://app.example/'],
  useAppRelays: true,
  useUserRelays: true,
  relayMetadata: {
    relays: [
      { url: 'wss://read.example', read: true, write: false },
      { url: 'wss://write.example', read: false, write: true },
      { url: 'wss://app.example', read: false, write: true },
    ],
    updatedAt: 1,
    pubkey: 'me',
  },
};
const [app, read, write] = ['wss://app.example', 'wss://read.example', 'wss://write.example'];
const unowned = { ...settings, relayMetadata: { ...settings.relayMetadata, pubkey: undefined } };

test.each([
  ['all relays of the account', allAccountRelays(settings, 'me'), [app, read, write]],
  ['what it writes to', accountWriteRelays(settings, 'me'), [app, write]],
  ["not another account's list", allAccountRelays(settings, 'other'), [app]],
  ['a list without an owner', accountReadRelays(unowned, 'other'), [read]],
  ['no own relays when switched off', accountReadRelays({ ...settings, useUserRelays: false }, 'me'), []],
  [
    'its write relays for its own state all the same',
    selfStateRelays({ ...settings, useUserRelays: false }, 'me'),
    [app, write],
  ],
  ['no list of unknown owner for its own state', selfStateRelays({ ...unowned, useUserRelays: false }, 'me'), [app]],
  ['direct messages, as stored', dmRelaysOf(settings), settings.dmRelays],
  ['no broadcast without app relays', broadcastRelaysOf({ ...settings, useAppRelays: false }), []],
])('%s', (_, relays, expected) => expect(relays).toEqual(expected));
