// Wallet data of an account, encrypted on this device. Deleted with the account's last login.
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { openSecret, sealSecret } from '#src/core/vault/vault.ts';
import { VaultError } from '#src/core/vault/vault-error.ts';

const NOT_KEPT = messageDescriptor({
  id: 'wallet.notKept',
  defaultMessage: "This device's storage is full or blocked. Make room, then try again.",
});

export interface SealedText {
  /**
   * Undefined if there is none, or if this device can never decrypt it. Rejects while the device's secrets are locked.
   */
  read(): Promise<string | undefined>;
  /** Rejects if the device couldn't store it. `undefined` deletes it. */
  write(text: string | undefined): Promise<void>;
}

export const sealedText = (key: string): SealedText => ({
  async read() {
    const stored = readLocal(key);
    if (stored === null) return undefined;
    try {
      return await openSecret(stored);
    } catch (error) {
      if (error instanceof VaultError && error.code === 'unreadable') return undefined;
      throw error;
    }
  },
  async write(text) {
    const sealed = text === undefined ? null : await sealSecret(text);
    if (!writeLocal(key, sealed)) throw new Error(translate(NOT_KEPT));
  },
});

/** Parses a stored JSON array. Empty if there is none. */
export function parseList(text: string | undefined): readonly unknown[] {
  try {
    const value: unknown = JSON.parse(text ?? '[]');
    return Array.isArray(value) ? value : [];
  } catch {
    return []; // The stored text is damaged.
  }
}
