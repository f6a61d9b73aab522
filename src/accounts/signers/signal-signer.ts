import { sleep } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Cipher, Signer } from '#src/core/contracts/signer.ts';
import { isSignerConnected, unwrapSigner } from './signer-with-nudge.ts';

/** An approval by hand takes longer. */
const PATIENCE_MS = 4_000;

/** One per signer, so that all signals share its previous answers. */
const signalSigners = new WeakMap<Signer, Signer>();

/**
 * For presence and typing signals, which are worth a signature but must not disturb the user. No notice is shown, and a
 * signer that was slow or has refused a signal isn't asked again until the page reloads.
 */
export function signalSigner({ method, signer }: Pick<SignedInUser, 'method' | 'signer'>): Signer {
  if (method === 'nsec') return signer;
  let quiet = signalSigners.get(signer);
  if (!quiet) signalSigners.set(signer, (quiet = askWhileWilling(signer)));
  return quiet;
}

function askWhileWilling(nudged: Signer): Signer {
  const signer = unwrapSigner(nudged);
  let isWilling = true;
  const ask = async <Result>(request: (signal: AbortSignal) => Promise<Result>): Promise<Result> => {
    if (!isWilling) throw new Error('The signer is not asked for signals any more.');
    const wasConnected = isSignerConnected(nudged);
    const waiting = new AbortController();
    const impatience = sleep(PATIENCE_MS, waiting.signal).then(() => {
      throw new Error('The signer is too slow for signals.');
    });
    try {
      return await Promise.race([request(waiting.signal), impatience]);
    } catch (error) {
      // A lost connection doesn't mean that requests are approved by hand.
      if (wasConnected && isSignerConnected(nudged)) isWilling = false;
      throw error;
    } finally {
      waiting.abort();
    }
  };
  return {
    getPublicKey: () => signer.getPublicKey(),
    signEvent: (template) => ask((signal) => signer.signEvent(template, { signal })),
    get nip44(): Cipher | undefined {
      const { nip44 } = signer;
      return (
        nip44 && {
          encrypt: (peer, text) => ask(() => nip44.encrypt(peer, text)),
          decrypt: (peer, text, options) => nip44.decrypt(peer, text, options),
        }
      );
    },
  };
}
