// The keys that identify this device to the push service. They belong to the browser, not to an account: the next
// account takes over the registration, and a logout deletes them.
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { base64urlnopad } from '@scure/base';
import { generateSecretKey } from 'nostr-tools/pure';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { PUSH_IDENTITY_LOCK } from '#src/core/names/locks.ts';
import { PUSH_CLIENT_KEY, PUSH_IDENTITY_KEY } from '#src/core/names/storage-keys.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { object, parseJsonObject, text, valueOf, where } from '#src/core/shapes.ts';
import { VaultError } from '#src/core/vault/vault-error.ts';
import { openSecret, sealSecret } from '#src/core/vault/vault.ts';
import type { PushRegistration } from './push-service-client.ts';

interface VapidKeys {
  /** Base64url, like the public key. The pair tells the browser's push server who may push (RFC 8292, VAPID). */
  readonly vapidPrivateKey: string;
  readonly vapidPublicKey: string;
}

export interface PushIdentity extends VapidKeys {
  readonly secretKey: Uint8Array;
}

const STORED = object({ sk: where(text, isHex64), vapidPrivateKey: text, vapidPublicKey: text });
const P256 = { name: 'ECDSA', namedCurve: 'P-256' };

/** If storing fails, the keys are kept for the lifetime of the page. */
const unstored = new Map<string, string>();

/** Returns the same identity as long as the browser keeps it. Rejects when the keys can't be created. */
export async function loadPushIdentity(): Promise<PushIdentity> {
  const record = await loadOrMake(
    PUSH_IDENTITY_KEY,
    (stored) => valueOf(STORED, parseJsonObject(stored)),
    async () => JSON.stringify({ sk: bytesToHex(generateSecretKey()), ...(await generateVapidKeys()) }),
  );
  const { sk, vapidPrivateKey, vapidPublicKey } = record;
  return { secretKey: hexToBytes(sk), vapidPrivateKey, vapidPublicKey };
}

/** For phones, which need no VAPID keys. */
export const loadPushClientKey = (): Promise<Uint8Array> =>
  loadOrMake(
    PUSH_CLIENT_KEY,
    (stored) => (isHex64(stored) ? hexToBytes(stored) : undefined),
    async () => bytesToHex(generateSecretKey()),
  );

export function webPushRegistration(
  subscription: Pick<PushSubscription, 'endpoint' | 'toJSON'>,
  { vapidPrivateKey }: PushIdentity,
): PushRegistration {
  const { auth = '', p256dh = '' } = subscription.toJSON().keys ?? {};
  return { method: 'web', endpoint: subscription.endpoint, p256dh, auth, vapid_private_key: vapidPrivateKey };
}

/** One tab at a time: two identities would keep replacing each other's subscription. */
const loadOrMake = <Value>(
  key: string,
  parse: (stored: string) => Value | undefined,
  make: () => Promise<string>,
): Promise<Value> =>
  withTabLock(PUSH_IDENTITY_LOCK, async () => {
    const stored = readLocal(key);
    const known = parse(stored === null ? '' : await openOrNothing(stored)) ?? parse(unstored.get(key) ?? '');
    if (known) return known;
    const made = await make();
    const isStored = await sealSecret(made).then(
      (sealed) => writeLocal(key, sealed),
      () => false,
    );
    if (!isStored) unstored.set(key, made);
    return parse(made)!;
  });

/** A record that can never be decrypted again is replaced, but if the secret store is only locked, this rejects. */
async function openOrNothing(stored: string): Promise<string> {
  try {
    return await openSecret(stored);
  } catch (error) {
    if (error instanceof VaultError && error.code === 'unreadable') return '';
    throw error;
  }
}

async function generateVapidKeys(): Promise<VapidKeys> {
  const { privateKey, publicKey } = await crypto.subtle.generateKey(P256, true, ['sign', 'verify']);
  const { d } = await crypto.subtle.exportKey('jwk', privateKey);
  if (!d) throw new Error('WebCrypto returned no private scalar');
  const point = new Uint8Array(await crypto.subtle.exportKey('raw', publicKey));
  return { vapidPrivateKey: d, vapidPublicKey: base64urlnopad.encode(point) };
}
