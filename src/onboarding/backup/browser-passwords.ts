// A secret key among the passwords that a browser keeps, where the login screen finds it again.
import { getPublicKey } from 'nostr-tools/pure';
import { parseNsec, safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const MESSAGES = messageDescriptorMap({
  name: { id: 'credentialManager.credentialName', defaultMessage: 'Nostr secret key' },
});

/** Only some browsers have it, and TypeScript's library does not. */
type PasswordCredentialType = new (data: { id: string; password: string; name: string }) => Credential;

const passwordCredential = (): PasswordCredentialType | undefined =>
  'credentials' in navigator
    ? (globalThis as { readonly PasswordCredential?: PasswordCredentialType }).PasswordCredential
    : undefined;

/** The browser asks the person, and doesn't tell what they answered. */
export async function offerToBrowser(nsec: string): Promise<void> {
  const StoredPassword = passwordCredential();
  const secretKey = parseNsec(nsec);
  const npub = secretKey && safeNpubEncode(getPublicKey(secretKey));
  if (!StoredPassword || !npub) return;
  try {
    await navigator.credentials.store(new StoredPassword({ id: npub, password: nsec, name: translate(MESSAGES.name) }));
  } catch {
    // The key is in a file as well.
  }
}

/** The browser may ask which of several it should hand out. */
export async function findKeyInBrowser(): Promise<string | undefined> {
  if (!passwordCredential()) return undefined;
  try {
    const options = { password: true, mediation: 'optional' } as CredentialRequestOptions;
    const found = (await navigator.credentials.get(options)) as { password?: string } | null;
    return found?.password?.startsWith('nsec1') ? found.password : undefined;
  } catch {
    return undefined; // Somebody without a stored key types it.
  }
}
