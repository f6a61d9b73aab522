import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';

/** Who looks for keys. Decrypting may ask a person, once for each text: signers elsewhere remember their answers. */
export interface KeyReader {
  readonly pubkey: Pubkey;
  readonly decrypt: (sender: Pubkey, ciphertext: string) => Promise<string>;
}

/** The account as a reader of keys; nothing when its signer can't decrypt. */
export function keyReaderOf({ pubkey, signer: { nip44 } }: SignedInUser): KeyReader | undefined {
  return nip44 && { pubkey, decrypt: (sender, ciphertext) => nip44.decrypt(sender, ciphertext) };
}
