import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { walletLink } from '../../../test/network/lightning.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { connectWallet, type WalletClient } from './wallet-client.ts';
import { parseWalletUri } from './wallet-uri.ts';

let relay: TestRelay;
let client: WalletClient;
beforeEach(async () => {
  vi.stubGlobal('WebSocket', WebSocket);
  relay = await startTestRelay();
  client = connectWallet(parseWalletUri(walletLink('alice', relay.url))!);
});
afterEach(async () => {
  client.close();
  await relay.close();
  vi.unstubAllGlobals();
});

const pay = () => client.request('pay_invoice', { invoice: 'lnbc1' }, 2_500);

test('a request that the relay refuses rejects with NOT_SENT', async () => {
  relay.script({ refuseEvents: 'blocked: no' });
  await expect(pay()).rejects.toMatchObject({ code: 'NOT_SENT' });
});

test('a request counts as sent if its first copy may have arrived, even if the second is refused', async () => {
  relay.script({ takesSilently: () => true });
  const answer = pay().catch((error: Error) => error.name);
  await vi.waitFor(() => expect(relay.received.some(([type]) => type === 'EVENT')).toBe(true));
  relay.script({ refuseEvents: 'blocked: no' });
  relay.cut();
  expect(await answer).toBe('WalletSilence');
  expect(relay.received.filter(([type]) => type === 'EVENT')).toHaveLength(2);
});
