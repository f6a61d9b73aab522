// Synced settings aren't signed by the account. Each document has its own key, derived from one secret of the account,
// the settings root. So relays can't tell whose documents they store, and no signer has to be asked.
import { hkdf } from '@noble/hashes/hkdf.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { getPublicKey } from 'nostr-tools/pure';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { isSecretKey } from '#src/core/nostr/curve.ts';
import { getConversationKey } from '#src/core/nostr/conversation-key.ts';
import { PowSecretKeySigner } from '../../signers/secret-key-signer.ts';

export const SETTINGS_DOC_NAMES = [
  'metadata',
  'rail',
  'read-state',
  'read-state-recent',
  'read-state-more',
  'notifications',
  'dms',
  'reactions',
] as const;
export type SettingsDocName = (typeof SETTINGS_DOC_NAMES)[number];

export type SettingsDocRef =
  | { readonly family: 'settings'; readonly name: SettingsDocName }
  /** The first of these documents has no number. */
  | { readonly family: 'gif-favorites'; readonly at?: number }
  | { readonly family: 'dm-conversations'; readonly bucket: number };

export interface SettingsDocKey {
  readonly ref: SettingsDocRef;
  readonly secretKey: Uint8Array;
  readonly pubkey: string;
  /** The document's "d" tag. */
  readonly d: string;
  readonly signer: Signer;
}

/** All keys derived from one root. */
export interface SettingsKeyring {
  /** Identifies the root without revealing it. */
  readonly id: string;
  readonly settings: Readonly<Record<SettingsDocName, SettingsDocKey>>;
  readonly gifFavorites: SettingsDocKey;
  /** Additional documents for GIFs that don't fit into the first one, which is the only one that other apps read. */
  readonly olderGifFavorites: readonly SettingsDocKey[];
  /** By bucket. */
  readonly dmConversations: readonly SettingsDocKey[];
  readonly byPubkey: ReadonlyMap<string, SettingsDocKey>;
}

export interface SettingsKeys {
  /** The keys for writing; absent while this device knows no root of the account. */
  readonly keyring?: SettingsKeyring;
  /** The keys of former roots, whose documents are only read. */
  readonly previous: readonly SettingsKeyring[];
  /** Whether there is a root that the account's signer hasn't decrypted yet. */
  readonly isLate?: boolean;
}

export const NO_SETTINGS_KEYS: SettingsKeys = { previous: [] };

/** What the phone's notification service needs to know about a document. */
export interface SelfDocDescriptor {
  readonly pubkey: string;
  readonly d: string;
  /** Decrypts the read positions. */
  readonly readStateKey?: string;
}

const DM_BUCKETS = 8;
/** Each holds about fifty GIFs. */
const OLDER_GIF_DOCS = 15;
const DERIVATION_SALT = utf8ToBytes('corvan-kdf55/w2');
const MAX_DERIVATIONS = 256;

const keyrings = new Map<string, SettingsKeyring>();

/** `root` is 64 hex characters. */
export function deriveSettingsKeyring(root: string): SettingsKeyring {
  const known = keyrings.get(root);
  if (known) return known;
  registerExitReset('settings keyrings', () => keyrings.clear());
  const bytes = hexToBytes(root);
  const named = SETTINGS_DOC_NAMES.map((name) => [name, deriveSettingsDocKey(bytes, { family: 'settings', name })]);
  const settings = Object.fromEntries(named) as SettingsKeyring['settings'];
  const gifFavorites = deriveSettingsDocKey(bytes, { family: 'gif-favorites' });
  const olderGifFavorites = Array.from({ length: OLDER_GIF_DOCS }, (_, at) =>
    deriveSettingsDocKey(bytes, { family: 'gif-favorites', at: at + 1 }),
  );
  const dmConversations = Array.from({ length: DM_BUCKETS }, (_, bucket) =>
    deriveSettingsDocKey(bytes, { family: 'dm-conversations', bucket }),
  );
  const all = [...Object.values(settings), gifFavorites, ...olderGifFavorites, ...dmConversations];
  const keyring: SettingsKeyring = {
    id: bytesToHex(sha256(utf8ToBytes(`sarvik-nip78/id:${root}`))).slice(0, 16),
    settings,
    gifFavorites,
    olderGifFavorites,
    dmConversations,
    byPubkey: new Map(all.map((key) => [key.pubkey, key])),
  };
  keyrings.set(root, keyring);
  return keyring;
}

function deriveSettingsDocKey(root: Uint8Array, ref: SettingsDocRef): SettingsDocKey {
  const label = settingsDocLabel(ref);
  const secretKey = deriveSecretKey(root, utf8ToBytes(label));
  return {
    ref,
    secretKey,
    pubkey: getPublicKey(secretKey),
    d: bytesToHex(hmac(sha256, root, utf8ToBytes(`d:${label}`))),
    signer: new PowSecretKeySigner(secretKey),
  };
}

/** The current keyring first. */
export const allKeyrings = ({ keyring, previous }: SettingsKeys): readonly SettingsKeyring[] =>
  keyring ? [keyring, ...previous] : previous;

/** The document of which an event is an edition; undefined if it belongs to none of these roots. */
export function settingsKeyForEvent(
  keyrings: readonly SettingsKeyring[],
  { pubkey, tags }: Pick<Rumor, 'pubkey' | 'tags'>,
): SettingsDocKey | undefined {
  const key = keyrings.map(({ byPubkey }) => byPubkey.get(pubkey)).find((found) => found !== undefined);
  return key && tags.some(([name, value]) => name === 'd' && value === key.d) ? key : undefined;
}

export const selfDocDescriptors = (keyring: SettingsKeyring | undefined): SelfDocDescriptor[] =>
  [...(keyring?.byPubkey.values() ?? [])].map(({ ref, secretKey, pubkey, d }) => {
    const holdsReadState = ref.family === 'settings' && ref.name.startsWith('read-state');
    return { pubkey, d, ...(holdsReadState && { readStateKey: bytesToHex(getConversationKey(secretKey, pubkey)) }) };
  });

function settingsDocLabel(ref: SettingsDocRef): string {
  if (ref.family === 'settings') return `settings/${ref.name}`;
  const number = ref.family === 'dm-conversations' ? ref.bucket : ref.at;
  return number === undefined ? ref.family : `${ref.family}/${number}`;
}

/** Almost any 32 bytes are a valid secret key. For the few that aren't, another attempt is needed. */
function deriveSecretKey(root: Uint8Array, label: Uint8Array): Uint8Array {
  for (let attempt = 0; attempt < MAX_DERIVATIONS; attempt++) {
    const info = attempt === 0 ? label : concatBytes(label, Uint8Array.of(0, attempt - 1));
    const secretKey = hkdf(sha256, root, DERIVATION_SALT, info, 32);
    if (isSecretKey(secretKey)) return secretKey;
  }
  throw new Error('Could not derive a settings key');
}
