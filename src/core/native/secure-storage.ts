import { isNativePluginAvailable, nativePlugin } from './native-plugin.ts';

const PLUGIN = 'SecureStoragePlugin';

interface SecureStorage {
  /** Rejects when nothing is stored under the key, and when the storage can't be read: it doesn't tell which. */
  get(options: { key: string }): Promise<{ value: string }>;
  set(options: { key: string; value: string }): Promise<unknown>;
  remove(options: { key: string }): Promise<unknown>;
}

/** The phone's own protected storage for small texts. Whoever wants to keep a secret calls core/vault. */
export const secureStorage = nativePlugin<SecureStorage>(PLUGIN);

export const hasSecureStorage = (): boolean => isNativePluginAvailable(PLUGIN);
