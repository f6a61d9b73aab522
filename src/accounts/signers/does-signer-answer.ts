import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import type { Signer } from '#src/core/contracts/signer.ts';
import { getConversationKey } from '#src/core/nostr/conversation-key.ts';
import { encryptNip44 } from '#src/core/nostr/nip44.ts';

/**
 * Signers tell in many ways that something is wrong. Whether the signer failed, or only the text that it got, shows in
 * whether it opens what is certainly meant for this account. One in which another account is chosen does not.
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
