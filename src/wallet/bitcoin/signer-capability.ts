import { useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { supportsPsbt } from '#src/accounts/signers/pow-caching-signer.ts';
import { PsbtUnsupportedError } from '#src/accounts/signers/psbt-signing.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/listeners.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { reasonOf } from '#src/core/reason-of.ts';

/** Whether the account's signer can sign bitcoin transactions. Remote signers don't say before they are asked. */
export type SignerCapability = 'supported' | 'unsupported' | 'unknown';

const LOOK_MS = 250;
const LOOK_FOR_MS = 3_000;

/** Accounts whose signer has refused since the page was opened. */
const refused = new Set<string>();
const listeners = new Listeners();

export function markBitcoinSignerUnsupported(pubkey: string): void {
  registerExitReset('bitcoin signers', () => refused.clear());
  refused.add(pubkey);
  listeners.notify();
}

/** It can't sign any; other failures may be gone the next time. Apps that sign say so in their own words. */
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

/** Extensions reach a page after its first scripts. */
function useExtensionCapability(isAsked: boolean): SignerCapability {
  const [found, setFound] = useState(lookAtExtension);
  useEffect(() => {
    if (!isAsked) return undefined;
    const look = () => {
      const now = lookAtExtension();
      setFound(now);
      if (now !== 'unknown') stop();
    };
    const looking = setInterval(look, LOOK_MS);
    const ending = setTimeout(() => stop(), LOOK_FOR_MS);
    const stop = () => {
      clearInterval(looking);
      clearTimeout(ending);
    };
    look();
    return stop;
  }, [isAsked]);
  return found;
}

function lookAtExtension(): SignerCapability {
  const { nostr } = globalThis as { readonly nostr?: { readonly signPsbt?: unknown } };
  if (!nostr) return 'unknown';
  return typeof nostr.signPsbt === 'function' ? 'supported' : 'unsupported';
}
