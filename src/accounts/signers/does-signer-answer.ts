import type { Signer } from '#src/core/contracts/signer.ts';

/**
 * Signers tell in many ways that something is wrong. Whether the signer failed, or only the text that it got, shows in
 * whether it still does its work.
 */
export async function doesSignerAnswer({ nip44 }: Pick<Signer, 'nip44'>, self: string): Promise<boolean> {
  const text = 'Is anybody there?';
  try {
    return (await nip44?.decrypt(self, await nip44.encrypt(self, text), { cache: false })) === text;
  } catch {
    return false;
  }
}
