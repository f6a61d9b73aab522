// Encrypts secrets at rest. Secret keys, community and channel keys, wallet strings and invite secrets may only be
// stored as returned by `sealSecret`.
//
// The desktop shell uses the operating system's secret store. Elsewhere, and when that store refuses, AES-GCM is used
// with the key of vault-key.ts. If that key can't be stored, `sealSecret` rejects and the caller reports it. Only on a
// page served over plain http, which has no WebCrypto, texts stay unencrypted: anyone on the network could read them
// from the page anyway.
import { base64ToBytes, bytesToBase64 } from '../base64.ts';
import { desktopDecryptSecret, desktopEncryptSecret } from '../desktop/desktop-secrets.ts';
import { VaultError } from './vault-error.ts';
import { vaultKeyForOpening, vaultKeyForSealing } from './vault-key.ts';

/** Older desktop builds also stored the first one. */
type Method = 'safeStorage' | 'vault';

interface Sealed {
  readonly enc: Method;
  readonly data: string;
}

const IV_BYTES = 12;

export async function sealSecret(text: string): Promise<string> {
  const byShell = await desktopEncryptSecret(text);
  if (byShell !== null) return writeSealed({ enc: 'safeStorage', data: byShell });
  if (isPlainHttpPage()) return text;
  const key = await vaultKeyForSealing();
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES));
  const ciphertext = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, new TextEncoder().encode(text));
  const data = new Uint8Array(IV_BYTES + ciphertext.byteLength);
  data.set(iv);
  data.set(new Uint8Array(ciphertext), IV_BYTES);
  return writeSealed({ enc: 'vault', data: bytesToBase64(data) });
}

/** The secret, or a `VaultError` that shows whether to try again. Plain text of an older build is returned as it is. */
export async function openSecret(stored: string): Promise<string> {
  const sealed = parseSealed(stored);
  if (!sealed) return stored;
  if (sealed.enc === 'safeStorage') {
    const text = await desktopDecryptSecret(sealed.data);
    if (text === null) throw new VaultError('locked', "the system's secret store does not open this secret");
    return text;
  }
  const key = await vaultKeyForOpening();
  if (!key) throw new VaultError('unreadable', 'the key of this secret is gone');
  try {
    const data = base64ToBytes(sealed.data);
    const algorithm = { name: 'AES-GCM', iv: data.subarray(0, IV_BYTES) };
    return new TextDecoder().decode(await crypto.subtle.decrypt(algorithm, key, data.subarray(IV_BYTES)));
  } catch {
    throw new VaultError('unreadable', 'this secret is damaged or was sealed with another key');
  }
}

export const isSealed = (stored: string): boolean => parseSealed(stored) !== undefined;

const isPlainHttpPage = (): boolean => globalThis.isSecureContext === false && crypto.subtle === undefined;

const writeSealed = ({ enc, data }: Sealed): string => JSON.stringify({ v: 1, enc, data });

function parseSealed(stored: string): Sealed | undefined {
  if (!stored.startsWith('{') || !stored.includes('"enc"')) return undefined;
  try {
    const { enc, data } = JSON.parse(stored) as Partial<Record<string, unknown>>;
    return (enc === 'safeStorage' || enc === 'vault') && typeof data === 'string' ? { enc, data } : undefined;
  } catch {
    return undefined;
  }
}
