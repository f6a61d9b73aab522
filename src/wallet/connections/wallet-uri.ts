import { isHex64 } from '#src/core/contracts/ids.ts';
import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';

/** How to reach a wallet service, and the secret key that identifies this device to it (NIP-47). */
export interface WalletUri {
  readonly walletPubkey: string;
  readonly relays: readonly string[];
  /** Whoever has it can pay from the wallet. */
  readonly secret: string;
}

const SCHEME = /^nostr\+?walletconnect:\/\//i;

export const isWalletUri = (text: string): boolean => SCHEME.test(text);

/** Undefined if a part is missing. */
export function parseWalletUri(text: string): WalletUri | undefined {
  const [address = '', query = ''] = text.trim().replace(SCHEME, '').split('?', 2);
  const walletPubkey = address.replace(/\/$/, '').toLowerCase();
  const parameters = new URLSearchParams(query);
  const relays = parameters.getAll('relay').flatMap((url) => normalizeRelayUrl(url) ?? []);
  const secret = parameters.get('secret')?.toLowerCase();
  return isWalletUri(text.trim()) && isHex64(walletPubkey) && isHex64(secret) && relays.length > 0
    ? { walletPubkey, relays, secret }
    : undefined;
}

/** The public key of the wallet service. Identifies a connection where its secret must not appear. */
export function nwcWalletPubkey(connectionString: string): string | undefined {
  const [pubkey = ''] = connectionString.trim().replace(SCHEME, '').split(/[/?]/, 1);
  return isHex64(pubkey.toLowerCase()) ? pubkey.toLowerCase() : undefined;
}
