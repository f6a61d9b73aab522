// The places for secrets that a platform offers: the keyring of a phone, the password store of a browser.
import type { SecretKeySaveResult } from '#src/accounts/login/key-backup.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { credentialPlugin } from './credential-plugin.ts';
import { saveKeyFile } from './save-key-file.ts';

const MESSAGES = messageDescriptorMap({
  name: { id: 'credentialManager.credentialName', defaultMessage: 'Nostr secret key' },
  passwordManager: { id: 'credentialManager.passwordManager', defaultMessage: 'your password manager' },
});

export interface StoredCredential {
  readonly npub: string;
  readonly nsec: string;
}

/** Only some browsers have it, and TypeScript's library does not. */
type PasswordCredentialType = new (data: { id: string; password: string; name: string }) => Credential;

const passwordCredential = (): PasswordCredentialType | undefined =>
  'credentials' in navigator
    ? (globalThis as { readonly PasswordCredential?: PasswordCredentialType }).PasswordCredential
    : undefined;

/** Into the keyring of Android; elsewhere, and without a keyring, into a file. It never fails. */
export async function saveSecretKey(npub: string, nsec: string): Promise<SecretKeySaveResult> {
  if (isAndroid()) {
    const outcome = await saveToPasswordManager(npub, nsec);
    if (outcome === 'saved') return { status: 'saved', location: translate(MESSAGES.passwordManager) };
    if (outcome === 'cancelled') return { status: 'cancelled' };
  }
  return saveKeyFile(nsec);
}

async function saveToPasswordManager(id: string, password: string): Promise<'saved' | 'cancelled' | 'unavailable'> {
  const StoredPassword = passwordCredential();
  try {
    if (isAndroid()) {
      const { saved, cancelled, reason } = await credentialPlugin.saveCredential({ id, password });
      if (saved) return 'saved';
      if (cancelled) return 'cancelled';
      if (reason) console.warn('[credential] keyring save unavailable:', reason);
    } else if (StoredPassword) {
      await navigator.credentials.store(new StoredPassword({ id, password, name: translate(MESSAGES.name) }));
      return 'saved';
    }
  } catch {
    // There is a file for what no keyring takes.
  }
  return 'unavailable';
}

/** The browser may ask which of several it should hand out. */
export async function getStoredCredential(): Promise<StoredCredential | null> {
  if (!passwordCredential()) return null;
  try {
    const options = { password: true, mediation: 'optional' } as CredentialRequestOptions;
    const found = (await navigator.credentials.get(options)) as { id: string; password?: string } | null;
    return found?.password?.startsWith('nsec1') ? { npub: found.id, nsec: found.password } : null;
  } catch {
    return null; // Somebody without a stored key types it.
  }
}
