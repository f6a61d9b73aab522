// Signs Bitcoin transactions with an account's key. The wallet folder registers how that is done.
import type { Release } from '#src/core/contracts/release.ts';
import { translate } from '#src/i18n/translate.ts';

/** Takes and returns a transaction (PSBT) as hex. */
export type SignPsbtWithKey = (psbtHex: string, secretKey: Uint8Array) => Promise<string>;

const UNAVAILABLE = { id: 'nsecSigner.psbtUnavailable', defaultMessage: 'Sending Bitcoin is not available here.' };

/** The signer can't sign transactions. The message is translated for the user. */
export class PsbtUnsupportedError extends Error {
  override readonly name = 'PsbtUnsupportedError';
}

let signWithKey: SignPsbtWithKey | undefined;

/** The wallet must call it before it requests a signature. `sign` can load the Bitcoin library on first use. */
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
