// Stored logins. Each account on this device has at least one.
import { getPublicKey } from 'nostr-tools/pure';
import { isHex64, parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import { parseNsec } from '#src/core/nostr/nip19.ts';
import { isTextList } from '#src/core/shapes.ts';
import { isSealed, openSecret } from '#src/core/vault/vault.ts';
import { randomId } from '../signers/random-id.ts';

interface Login<Type extends string, Data> {
  readonly id: string;
  readonly type: Type;
  readonly pubkey: Pubkey;
  readonly data: Data;
}

interface RemoteSignerData {
  readonly bunkerPubkey: string;
  /** The key that identifies this device to the remote signer. */
  readonly clientNsec: string;
  readonly relays: readonly string[];
  /** `relays` are only those used for pairing: the signer hasn't been asked yet which relays it prefers. */
  readonly lacksSignerRelays?: boolean;
}

/** Secret keys are sealed here; `openLoginKey` decrypts them. Older builds stored them unencrypted. */
export type LoginRecord =
  | Login<'nsec', { readonly nsec: string }>
  | Login<'bunker', RemoteSignerData>
  | Login<'extension', null>
  | Login<'x-android-signer', { readonly packageName: string }>;

/** Logins with a secret key on this device. */
export type KeyLogin = Extract<LoginRecord, { readonly type: 'nsec' | 'bunker' }>;

export const hasKey = (login: LoginRecord): login is KeyLogin => login.type === 'nsec' || login.type === 'bunker';

/** A login without its id, which `newLogin` adds. */
type LoginContent = LoginRecord extends infer Record
  ? Record extends LoginRecord
    ? Omit<Record, 'id'>
    : never
  : never;

export const newLogin = (content: LoginContent): LoginRecord => ({ id: randomId(), ...content }) as LoginRecord;

/** Throws when the text isn't a secret key. */
export function createNsecLogin(nsec: string): LoginRecord {
  return newLogin({ type: 'nsec', pubkey: getPublicKey(decodeNsec(nsec)) as Pubkey, data: { nsec } });
}

/** Throws for logins that this build can't use. The error contains no secrets. */
export function parseLogin(value: unknown): LoginRecord {
  const { id, type, pubkey, data } = asObject(value);
  const parsed = parsePubkey(pubkey);
  if (typeof id !== 'string' || !parsed) throw new Error('Malformed login');
  const { nsec, clientNsec, bunkerPubkey, relays, lacksSignerRelays, packageName } = asObject(data);
  switch (type) {
    case 'nsec':
      return { id, type, pubkey: parsed, data: { nsec: parseStoredKey(nsec) } };
    case 'bunker':
      if (!isHex64(bunkerPubkey) || !isTextList(relays)) throw new Error('Malformed login of a remote signer');
      return {
        id,
        type,
        pubkey: parsed,
        data: {
          bunkerPubkey,
          clientNsec: parseStoredKey(clientNsec),
          relays,
          lacksSignerRelays: lacksSignerRelays === true,
        },
      };
    case 'extension':
      return { id, type, pubkey: parsed, data: null };
    case 'x-android-signer':
      if (typeof packageName !== 'string' || !packageName) throw new Error('Malformed login of a signer app');
      return { id, type, pubkey: parsed, data: { packageName } };
    default:
      throw new Error(`Unsupported login type: ${String(type)}`);
  }
}

/** The secret key of a login in text form. Rejects with a `VaultError` when this device can't decrypt it. */
export const openLoginSecret = (login: KeyLogin): Promise<string> =>
  openSecret(login.type === 'nsec' ? login.data.nsec : login.data.clientNsec);

export const openLoginKey = async (login: KeyLogin): Promise<Uint8Array> => decodeNsec(await openLoginSecret(login));

function parseStoredKey(value: unknown): string {
  if (typeof value !== 'string') throw new Error('The login has no secret key');
  if (!isSealed(value)) decodeNsec(value);
  return value;
}

function decodeNsec(text: string): Uint8Array {
  const secretKey = parseNsec(text);
  if (!secretKey) throw new Error('This is not a secret key');
  return secretKey;
}

const asObject = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
