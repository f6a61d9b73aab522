import type { Signer } from '#src/core/contracts/signer.ts';
import { SignerNudger } from './signer-nudger.ts';

export interface SignerNudgeOptions {
  /** Whether the relays of a remote signer can be reached. */
  readonly isConnected?: () => boolean;
  /** The signer runs elsewhere and is reached over relays. */
  readonly remote?: boolean;
  readonly signerRelays?: readonly string[];
  readonly hardTimeoutMs?: number;
}

const innerSigners = new WeakMap<Signer, Signer>();

/**
 * Everything but encryption ends within the time-out, and tells the person after a few seconds what it waits for.
 * Decrypting hundreds of messages is nobody's single approval, so it runs free of both.
 */
export function withSignerNudge(signer: Signer, options: SignerNudgeOptions = {}): Signer {
  const nudger = new SignerNudger(options);
  const run = async <Result>(request: () => Promise<Result>, kind?: number): Promise<Result> =>
    nudger.run(request, kind);
  const nudged: Signer = {
    getPublicKey: () => run(() => signer.getPublicKey()),
    signEvent: (template) => run(() => signer.signEvent(template), template.kind),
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
  innerSigners.set(nudged, signer);
  return nudged;
}

/** For background work, which must neither end early nor show a notice. */
export const unwrapSigner = (signer: Signer): Signer => innerSigners.get(signer) ?? signer;
