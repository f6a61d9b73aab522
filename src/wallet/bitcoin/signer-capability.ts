import { useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { supportsPsbt } from '#src/accounts/signers/pow-caching-signer.ts';
import { PsbtUnsupportedError } from '#src/accounts/signers/psbt-signing.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/listeners.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { reasonOf } from '#src/core/reason-of.ts';

/** Whether the account's signer can sign bitcoin transactions. Remote signers don't tell before they are asked to. */
export type SignerCapability = 'supported' | 'unsupported' | 'unknown';

const POLL_MS = 250;
const POLL_FOR_MS = 3_000;

/** Accounts whose signer has refused since the page was loaded. */
const refused = new Set<string>();
const listeners = new Listeners();

export function markBitcoinSignerUnsupported(pubkey: string): void {
  registerExitReset('bitcoin signers', () => refused.clear());
  refused.add(pubkey);
  listeners.notify();
}

/**
 * Whether the signer can't sign transactions at all. Other errors may be temporary. Signer apps have no common error
 * code for this.
 */
export const isSignerUnsupportedError = (error: unknown): boolean =>
  error instanceof PsbtUnsupportedError ||
  /does not support|doesn['’]t support|signpsbt|sign_psbt/i.test(reasonOf(error));

export function useBitcoinSignerCapability(): SignerCapability {
  const { user } = useContext(CurrentUserContext);
  const ofExtension = useExtensionCapability(user?.method === 'extension');
  const hasRefused = useSyncExternalStore(
    (listener) => listeners.subscribe(listener),
    () => refused.has(user?.pubkey ?? ''),
  );
  return user ? capabilityOf(user, ofExtension, hasRefused) : 'unsupported';
}

function capabilityOf(
  { method, signer }: SignedInUser,
  ofExtension: SignerCapability,
  hasRefused: boolean,
): SignerCapability {
  if (method === 'nsec') return 'supported';
  if (method === 'extension') return ofExtension;
  return hasRefused || !supportsPsbt(signer) ? 'unsupported' : 'unknown';
}

/** Extensions add their API only after the page's first scripts have run. */
function useExtensionCapability(isAsked: boolean): SignerCapability {
  const [found, setFound] = useState(extensionCapability);
  useEffect(() => {
    if (!isAsked) return undefined;
    const check = () => {
      const now = extensionCapability();
      setFound(now);
      if (now !== 'unknown') stop();
    };
    const polling = setInterval(check, POLL_MS);
    const ending = setTimeout(() => stop(), POLL_FOR_MS);
    const stop = () => {
      clearInterval(polling);
      clearTimeout(ending);
    };
    check();
    return stop;
  }, [isAsked]);
  return found;
}

function extensionCapability(): SignerCapability {
  const { nostr } = globalThis as { readonly nostr?: { readonly signPsbt?: unknown } };
  if (!nostr) return 'unknown';
  return typeof nostr.signPsbt === 'function' ? 'supported' : 'unsupported';
}
