import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { forgetVaultKey } from '#src/core/vault/vault-key.ts';
import { type WalletClient, WalletSilence } from './wallet-client.ts';
import {
  addConnection,
  leaveLostWallet,
  loadConnections,
  removeConnection,
  setActiveConnection,
} from './wallet-connections.ts';
import { payingWallet, walletById } from './wallets.ts';

const PUBKEY = 'ab'.repeat(32);
const SECRET = '5e'.repeat(32);
const link = (digit: string) => `nostr+walletconnect://${digit.repeat(64)}?relay=wss://relay.example&secret=${SECRET}`;

const answering: () => WalletClient = () => ({ request: async () => ({}), close() {} });
const silent: () => WalletClient = () => ({ request: () => Promise.reject(new WalletSilence()), close() {} });
const add = (text: string, connect = answering) => addConnection(PUBKEY, text, '', connect);
const wallets = async () => {
  const { activeConnection, connections } = await loadConnections(PUBKEY);
  return connections
    .map((wallet) => `${wallet.connectionString[22]}${wallet === activeConnection ? '*' : ''}`)
    .join(' ');
};

test('wallet secrets are stored encrypted, and the oldest wallet is active by default', async () => {
  await add(link('1'));
  await add(link('2').replace('nostr+', 'NOSTR+'));
  await add(link('3'));
  expect(await wallets()).toBe('1* 2 3');
  const device = JSON.stringify(Object.entries(localStorage));
  expect(device).toContain(PUBKEY);
  expect(device).not.toContain(SECRET);

  await setActiveConnection(PUBKEY, link('3'));
  await removeConnection(PUBKEY, link('3'));
  expect(await wallets()).toBe('1* 2');
});

test.each([
  [
    'with an invalid connection string',
    'https://wallet.example',
    answering,
    'Not a wallet connection string (expected nostr+walletconnect://…).',
  ],
  ['that is already connected', ` ${link('1')} `, answering, 'That wallet is already connected.'],
  ['without a secret', link('4').replace(SECRET, ''), answering, "Couldn't reach that wallet."],
  ['that does not answer', link('4'), silent, "Wallet didn't respond. Check the connection string and try again."],
])('a wallet %s is not added', async (_, text, connect, message) => {
  await expect(add(text, connect)).rejects.toThrow(message);
  expect(await wallets()).toBe('1* 2');
});

test('two connections to the same wallet service have different ids', async () => {
  await add(link('5'));
  await add(link('5').replace(SECRET, '6f'.repeat(32)));
  const { connections } = await loadConnections(PUBKEY);
  const ids = connections.slice(-2).map((wallet) => payingWallet({ activeConnection: wallet, connections })?.id);
  expect(ids.map((id) => walletById({ activeConnection: undefined, connections }, id)?.id)).toEqual(ids);
  expect(new Set(ids).size).toBe(2);
});

test('wallets are reported once if the browser has deleted the key that opens them', async () => {
  await add(link('7'));
  expect(await leaveLostWallet(PUBKEY)).toBe(false);
  await forgetVaultKey();
  expect([await leaveLostWallet(PUBKEY), await leaveLostWallet(PUBKEY)]).toEqual([true, false]);
});
