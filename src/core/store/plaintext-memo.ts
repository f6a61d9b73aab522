// Texts that the signer has decrypted while the page is open, by event id. A signer may have to ask the user each time.
import { registerExitReset } from '../exit-resets.ts';

const plaintexts = new Map<string, string>();
const underway = new Map<string, Promise<string>>();

export const getDecryptedPlaintext = (eventId: string): string | undefined => plaintexts.get(eventId);

export function setDecryptedPlaintext(eventId: string, plaintext: string): void {
  if (plaintexts.size === 0) registerExitReset('decrypted plaintexts', clearDecryptedPlaintexts);
  plaintexts.set(eventId, plaintext);
}

/** Concurrent calls for one event share one decryption. Failures aren't cached. */
export function decryptContentOnce<Context>(
  context: Context,
  { id, content }: { readonly id: string; readonly content: string },
  decrypt: (context: Context, content: string) => Promise<string>,
): Promise<string> {
  const known = plaintexts.get(id);
  if (known !== undefined) return Promise.resolve(known);
  const shared = underway.get(id);
  if (shared) return shared;
  const isCurrent = () => underway.get(id) === decryption;
  const decryption = decrypt(context, content)
    .then((plaintext) => {
      // Otherwise the text was deleted from the memory while the signer was working.
      if (isCurrent()) setDecryptedPlaintext(id, plaintext);
      return plaintext;
    })
    .finally(() => {
      if (isCurrent()) underway.delete(id);
    });
  underway.set(id, decryption);
  return decryption;
}

export function forgetDecryptedPlaintext(eventId: string): void {
  plaintexts.delete(eventId);
  underway.delete(eventId);
}

function clearDecryptedPlaintexts(): void {
  plaintexts.clear();
  underway.clear();
}
