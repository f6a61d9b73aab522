import { isNativePluginAvailable, nativePlugin } from './native-plugin.ts';

const PLUGIN = 'SecureStoragePlugin';

interface SecureStorage {
  /** Rejects both when nothing is stored under the key and when the storage can't be read. */
  get(options: { key: string }): Promise<{ value: string }>;
  set(options: { key: string; value: string }): Promise<unknown>;
  remove(options: { key: string }): Promise<unknown>;
}

/** The phone's protected storage for short texts. To store a secret, use core/vault instead. */
export const secureStorage = nativePlugin<SecureStorage>(PLUGIN);

export const hasSecureStorage = (): boolean => isNativePluginAvailable(PLUGIN);
