// The links by which a program and a remote signer (NIP-46) find each other: `bunker://` comes from the signer,
// `nostrconnect://` goes to it.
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
  /** The key by which the signer will know this device. */
  readonly clientSecretKey: Uint8Array;
  readonly clientPubkey: string;
  readonly relays: readonly string[];
  /** The signer proves with it that it has read the link. */
  readonly secret: string;
}

/** What the program will ask of the signer; some let their owner approve all of it at once. */
const SIGNED_KINDS = [0, 3, 5, 7, 13, 20013, 20014, 22242, 24242, 27235, 30078, 33302, 10002, 10050, 10009];
const PERMISSIONS = [
  'nip44_encrypt',
  'nip44_decrypt',
  'nip04_encrypt',
  'nip04_decrypt',
  ...SIGNED_KINDS.map((kind) => `sign_event:${kind}`),
];

export function parseBunkerLink(text: string): BunkerLink | undefined {
  // Browsers disagree about the parts of an address whose scheme they don't know.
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

/** `callback` is the page that the signer opens when it is done. */
export function nostrconnectLink({ clientPubkey, relays, secret }: NostrconnectParams, callback?: string): string {
  const query = [
    ...relays.map((relay) => ['relay', relay]),
    ['secret', secret],
    ['name', APP_NAME],
    ...(callback ? [['callback', callback]] : []),
    ['perms', PERMISSIONS.join(',')],
  ];
  // Signers don't all read a plus sign as a blank, so this is no job for `URLSearchParams`.
  const written = query.map(([name, value = '']) => `${name}=${encodeURIComponent(value)}`);
  return `nostrconnect://${clientPubkey}?${written.join('&')}`;
}
