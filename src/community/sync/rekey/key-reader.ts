import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';

/**
 * The account that looks for keys. Decrypting may prompt the user, once per text, because the results of remote signers
 * are cached.
 */
export interface KeyReader {
  readonly pubkey: Pubkey;
  readonly decrypt: (sender: Pubkey, ciphertext: string) => Promise<string>;
}

/** The account as a key reader; `undefined` if its signer can't decrypt. */
export function keyReaderOf({ pubkey, signer: { nip44 } }: SignedInUser): KeyReader | undefined {
  return nip44 && { pubkey, decrypt: (sender, ciphertext) => nip44.decrypt(sender, ciphertext) };
}
