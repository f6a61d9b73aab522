import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import type { Signer } from '#src/core/contracts/signer.ts';
import { getConversationKey } from '#src/core/nostr/conversation-key.ts';
import { encryptNip44 } from '#src/core/nostr/nip44.ts';

/**
 * Tests whether the signer works, since signers report errors in many ways. A text that is certainly encrypted to this
 * account must be decrypted. If that succeeds, an earlier failure was caused by its text, not by the signer. It also
 * fails when another account is selected in the signer.
 */
export async function doesSignerAnswer({ nip44 }: Pick<Signer, 'nip44'>, self: string): Promise<boolean> {
  const text = 'Is anybody there?';
  const secretKey = generateSecretKey();
  const sealed = encryptNip44(getConversationKey(secretKey, self), text);
  try {
    return (await nip44?.decrypt(getPublicKey(secretKey), sealed, { cache: false })) === text;
  } catch {
    return false;
  }
}
