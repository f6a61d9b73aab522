// Signing Bitcoin transactions with an account's key is the wallet's business; it says here how that is done.
import type { Release } from '#src/core/contracts/release.ts';
import { translate } from '#src/i18n/translate.ts';

/** Takes and returns a transaction (PSBT) as hex. */
export type SignPsbtWithKey = (psbtHex: string, secretKey: Uint8Array) => Promise<string>;

const UNAVAILABLE = { id: 'nsecSigner.psbtUnavailable', defaultMessage: 'Sending Bitcoin is not available here.' };

/** The signer can't sign any transaction. Its words are for the person, in their language. */
export class PsbtUnsupportedError extends Error {
  override readonly name = 'PsbtUnsupportedError';
}

let signWithKey: SignPsbtWithKey | undefined;

/** Called by the wallet before it asks; what it registers can load the Bitcoin library when first asked. */
export function registerPsbtSigning(sign: SignPsbtWithKey): Release {
  signWithKey = sign;
  return () => {
    if (signWithKey === sign) signWithKey = undefined;
  };
}

export async function signNsecPsbt(psbtHex: string, secretKey: Uint8Array): Promise<string> {
  if (!signWithKey) throw new Error(translate(UNAVAILABLE));
  return signWithKey(psbtHex, secretKey);
}
