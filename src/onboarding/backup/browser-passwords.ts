// Stores a secret key among the browser's passwords, where the login screen finds it again.
import { getPublicKey } from 'nostr-tools/pure';
import { parseNsec, safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const MESSAGES = messageDescriptorMap({
  name: { id: 'credentialManager.credentialName', defaultMessage: 'Nostr secret key' },
});

/** Missing in some browsers and in TypeScript's library. */
type PasswordCredentialType = new (data: { id: string; password: string; name: string }) => Credential;

const passwordCredential = (): PasswordCredentialType | undefined =>
  'credentials' in navigator
    ? (globalThis as { readonly PasswordCredential?: PasswordCredentialType }).PasswordCredential
    : undefined;

/** The browser asks the user, and doesn't report the answer. */
export async function offerToBrowser(nsec: string): Promise<void> {
  const StoredPassword = passwordCredential();
  const secretKey = parseNsec(nsec);
  const npub = secretKey && safeNpubEncode(getPublicKey(secretKey));
  if (!StoredPassword || !npub) return;
  try {
    await navigator.credentials.store(new StoredPassword({ id: npub, password: nsec, name: translate(MESSAGES.name) }));
  } catch {
    // The key is also saved in a file.
  }
}

/** If the browser has several keys, it may ask which one to use. */
export async function findKeyInBrowser(): Promise<string | undefined> {
  if (!passwordCredential()) return undefined;
  try {
    const options = { password: true, mediation: 'optional' } as CredentialRequestOptions;
    const found = (await navigator.credentials.get(options)) as { password?: string } | null;
    return found?.password?.startsWith('nsec1') ? found.password : undefined;
  } catch {
    return undefined; // The user can type the key.
  }
}
