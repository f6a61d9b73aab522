/**
 * - `unavailable`: this browser can't keep a key, so nothing can be sealed.
 * - `locked`: the system's secret store does not answer or is locked. The sealed text may open later: keep it.
 * - `unreadable`: sealed with a key that this device no longer has, or damaged. It never opens again.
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
