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
  ['allAccountRelays returns all relays of the account', allAccountRelays(settings, 'me'), [app, read, write]],
  ['accountWriteRelays returns the write relays', accountWriteRelays(settings, 'me'), [app, write]],
  ['allAccountRelays ignores the list of another account', allAccountRelays(settings, 'other'), [app]],
  ['accountReadRelays accepts a list without an owner', accountReadRelays(unowned, 'other'), [read]],
  [
    'accountReadRelays is empty if own relays are switched off',
    accountReadRelays({ ...settings, useUserRelays: false }, 'me'),
    [],
  ],
  [
    'selfStateRelays returns the write relays even if own relays are switched off',
    selfStateRelays({ ...settings, useUserRelays: false }, 'me'),
    [app, write],
  ],
  [
    'selfStateRelays ignores a list without an owner',
    selfStateRelays({ ...unowned, useUserRelays: false }, 'me'),
    [app],
  ],
  ['dmRelaysOf returns the relays as stored', dmRelaysOf(settings), settings.dmRelays],
  [
    'broadcastRelaysOf is empty if app relays are switched off',
    broadcastRelaysOf({ ...settings, useAppRelays: false }),
    [],
  ],
])('%s', (_, relays, expected) => expect(relays).toEqual(expected));
