import { registerExitReset } from '#src/core/exit-resets.ts';

const refused = new Set<string>();

/** An account's signer has said no to a settings root. Until the page starts again, only the person may ask it anew. */
export function noteRootRefusal(pubkey: string): void {
  registerExitReset('refused settings roots', () => refused.clear());
  refused.add(pubkey);
}

export const isRootRefused = (pubkey: string): boolean => refused.has(pubkey);
