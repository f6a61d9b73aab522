import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { browserWallet, BROWSER_WALLET, findWebLn } from '../payments/browser-wallet.ts';
import { serviceWallet } from '../payments/service-wallet.ts';
import type { InvoiceWallet } from '../payments/types.ts';
import { connectWallet } from './wallet-client.ts';
import type { NwcConnection, WalletConnections } from './wallet-connections.ts';
import { parseWalletUri } from './wallet-uri.ts';

/** The wallet that is used for payments: the account's active one, or else the browser's. */
export function payingWallet({ activeConnection }: WalletConnections): InvoiceWallet | undefined {
  const webln = findWebLn();
  return (activeConnection && walletOf(activeConnection)) ?? (webln && browserWallet(webln));
}

/** The wallet that was asked to pay something earlier. Undefined if it has been disconnected since. */
export function walletById({ connections }: WalletConnections, id: string | undefined): InvoiceWallet | undefined {
  const webln = id === BROWSER_WALLET ? findWebLn() : undefined;
  if (webln) return browserWallet(webln);
  return connections.map(walletOf).find((wallet) => wallet?.id === id);
}

function walletOf({ connectionString }: NwcConnection): InvoiceWallet | undefined {
  const uri = parseWalletUri(connectionString);
  // Hashes the whole string, because a service can hold several wallets of the same person.
  const id = bytesToHex(sha256(utf8ToBytes(connectionString)));
  return uri && serviceWallet(id, () => connectWallet(uri));
}
