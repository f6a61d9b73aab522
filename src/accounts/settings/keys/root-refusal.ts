import { registerExitReset } from '#src/core/exit-resets.ts';

const refused = new Set<string>();

/**
 * Records that the account's signer has refused to create a settings root. Until the page reloads, only the user may
 * request it again.
 */
export function noteRootRefusal(pubkey: string): void {
  registerExitReset('refused settings roots', () => refused.clear());
  refused.add(pubkey);
}

export const isRootRefused = (pubkey: string): boolean => refused.has(pubkey);
