// The operating system's secret store, accessed through the desktop shell. To store a secret, use core/vault instead.
import { askDesktop } from './desktop-shell.ts';
import type { DesktopSecretsStatus } from './types.ts';

export const getDesktopSecretsStatus = async (): Promise<DesktopSecretsStatus> =>
  (await askDesktop('getSecretsStatus', [])) ?? { available: false, backend: 'unknown' };

/** Null when the store fails, for example because it is locked. */
export const desktopEncryptSecret = (text: string) => askDesktop('encryptSecret', [text]);
export const desktopDecryptSecret = (ciphertext: string) => askDesktop('decryptSecret', [ciphertext]);
