// The links that connect an app with a remote signer (NIP-46). The signer provides `bunker://` links, and reads
// `nostrconnect://` links.
import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { APP_NAME } from '#src/core/config/build-config.ts';
import { parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';

export interface BunkerLink {
  /** The signer's own key, not the account's. */
  readonly bunkerPubkey: Pubkey;
  readonly relays: readonly string[];
  readonly secret: string | undefined;
}

export interface NostrconnectParams {
  /** Identifies this device to the signer. */
  readonly clientSecretKey: Uint8Array;
  readonly clientPubkey: string;
  readonly relays: readonly string[];
  /** Proves that the signer has read the link. */
  readonly secret: string;
}

/** Event kinds that the app will ask the signer to sign. Some signers let users approve all of them at once. */
const SIGNED_KINDS = [0, 3, 5, 7, 13, 20013, 20014, 22242, 24242, 27235, 30078, 33302, 10002, 10050, 10009];
const PERMISSIONS = [
  'nip44_encrypt',
  'nip44_decrypt',
  'nip04_encrypt',
  'nip04_decrypt',
  ...SIGNED_KINDS.map((kind) => `sign_event:${kind}`),
];

export function parseBunkerLink(text: string): BunkerLink | undefined {
  // Browsers parse URLs with unknown schemes in different ways.
  const url = /^bunker:\/\//i.test(text) ? parseUrl(text.replace(/^bunker:/i, 'https:')) : undefined;
  const bunkerPubkey = parsePubkey(url?.host ?? '');
  if (!url || !bunkerPubkey) return undefined;
  return {
    bunkerPubkey,
    relays: url.searchParams.getAll('relay'),
    secret: url.searchParams.get('secret') ?? undefined,
  };
}

export function createNostrconnectParams(relays: readonly string[]): NostrconnectParams {
  const clientSecretKey = generateSecretKey();
  const secret = bytesToHex(randomBytes(16));
  return { clientSecretKey, clientPubkey: getPublicKey(clientSecretKey), relays, secret };
}

/** `callback`: the page that the signer opens when it is done. */
export function nostrconnectLink({ clientPubkey, relays, secret }: NostrconnectParams, callback?: string): string {
  const query = [
    ...relays.map((relay) => ['relay', relay]),
    ['secret', secret],
    ['name', APP_NAME],
    ...(callback ? [['callback', callback]] : []),
    ['perms', PERMISSIONS.join(',')],
  ];
  // `URLSearchParams` encodes spaces as plus signs, which not all signers understand.
  const written = query.map(([name, value = '']) => `${name}=${encodeURIComponent(value)}`);
  return `nostrconnect://${clientPubkey}?${written.join('&')}`;
}
