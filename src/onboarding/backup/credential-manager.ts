import type { SecretKeySaveResult } from '#src/accounts/login/key-backup.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { credentialPlugin } from './credential-plugin.ts';
import { saveKeyFile } from './save-key-file.ts';

const MESSAGES = messageDescriptorMap({
  passwordManager: { id: 'credentialManager.passwordManager', defaultMessage: 'your password manager' },
});

/**
 * Saves the key in Android's keyring. On other systems, and without a keyring, it is saved in a file. Never rejects.
 */
export async function saveSecretKey(npub: string, nsec: string): Promise<SecretKeySaveResult> {
  if (isAndroid()) {
    const outcome = await saveToKeyring(npub, nsec);
    if (outcome === 'saved') return { status: 'saved', location: translate(MESSAGES.passwordManager) };
    if (outcome === 'cancelled') return { status: 'cancelled' };
  }
  return saveKeyFile(nsec);
}

async function saveToKeyring(id: string, password: string): Promise<'saved' | 'cancelled' | 'unavailable'> {
  try {
    const { saved, cancelled, reason } = await credentialPlugin.saveCredential({ id, password });
    if (saved) return 'saved';
    if (cancelled) return 'cancelled';
    if (reason) console.warn('[credential] keyring save unavailable:', reason);
  } catch {
    // The key is saved in a file instead.
  }
  return 'unavailable';
}
