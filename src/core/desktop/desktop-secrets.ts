// The operating system's secret store, through the desktop shell. Whoever wants to keep a secret calls core/vault.
import { askDesktop } from './desktop-shell.ts';
import type { DesktopSecretsStatus } from './types.ts';

export const getDesktopSecretsStatus = async (): Promise<DesktopSecretsStatus> =>
  (await askDesktop('getSecretsStatus', [])) ?? { available: false, backend: 'unknown' };

/** Null when the store can't do it, for example because it is locked. */
export const desktopEncryptSecret = (text: string) => askDesktop('encryptSecret', [text]);
export const desktopDecryptSecret = (ciphertext: string) => askDesktop('decryptSecret', [ciphertext]);
