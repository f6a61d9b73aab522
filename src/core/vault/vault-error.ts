/**
 * - `unavailable`: this browser can't store a key, so nothing can be sealed.
 * - `locked`: the system's secret store is locked or doesn't answer. Keep the sealed text, because it may open later.
 * - `unreadable`: damaged, or sealed with a key that this device no longer has. It can never be opened again.
 */
export type VaultErrorCode = 'unavailable' | 'locked' | 'unreadable';

export class VaultError extends Error {
  override readonly name = 'VaultError';
  readonly code: VaultErrorCode;

  constructor(code: VaultErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}
