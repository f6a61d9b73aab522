import type { Signer } from '#src/core/contracts/signer.ts';
import { SignerNudger } from './signer-nudger.ts';

export interface SignerNudgeOptions {
  /** Whether the relays of a remote signer can be reached. */
  readonly isConnected?: () => boolean;
  /** Whether the signer runs elsewhere and is reached over relays. */
  readonly remote?: boolean;
  readonly signerRelays?: readonly string[];
  readonly hardTimeoutMs?: number;
}

const inside = new WeakMap<Signer, { readonly signer: Signer; readonly options: SignerNudgeOptions }>();

/**
 * Adds a time-out and, after a few seconds, a notice that tells the user what the app is waiting for. Encryption and
 * decryption have neither, because hundreds of messages aren't a single approval.
 */
export function withSignerNudge(signer: Signer, options: SignerNudgeOptions = {}): Signer {
  const nudger = new SignerNudger(options);
  const run = async <Result>(request: (signal: AbortSignal) => Promise<Result>, kind?: number): Promise<Result> =>
    nudger.run(request, kind);
  const nudged: Signer = {
    getPublicKey: () => run(() => signer.getPublicKey()),
    signEvent: (template, { signal } = {}) =>
      run(
        (cancelled) =>
          signer.signEvent(template, { signal: signal ? AbortSignal.any([signal, cancelled]) : cancelled }),
        template.kind,
      ),
    getRelays: signer.getRelays && (() => run(async () => (await signer.getRelays?.()) ?? {})),
    signPsbt: signer.signPsbt && ((psbtHex) => run(() => signer.signPsbt!(psbtHex))),
    isDecryptCached: signer.isDecryptCached?.bind(signer),
    get nip04() {
      return signer.nip04;
    },
    get nip44() {
      return signer.nip44;
    },
  };
  inside.set(nudged, { signer, options });
  return nudged;
}

/** For background work, which must not time out early or show a notice. */
export const unwrapSigner = (signer: Signer): Signer => inside.get(signer)?.signer ?? signer;

/** Always true for signers on this device. */
export const isSignerConnected = (signer: Signer): boolean => inside.get(signer)?.options.isConnected?.() ?? true;
