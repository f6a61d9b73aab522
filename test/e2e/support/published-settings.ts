/*
 * Builds the two events that hold an account's settings and adds them directly to each relay. The
 * first carries the settings root, encrypted; the second is a settings document signed with a key
 * derived from that root.
 */
import { signSettingsDoc } from '#src/accounts/settings/documents/write-settings-doc.ts';
import { deriveSettingsKeyring, type SettingsDocName } from '#src/accounts/settings/keys/settings-keyring.ts';
import { APP_DATA_KIND, settingsRootTags, writeSettingsRoot } from '#src/accounts/settings/keys/settings-root.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { TestRelay } from '../../network/relay.ts';
import { memberNamed, type MemberName, settingsRootOf } from '../../network/seed-members.ts';

/** Publishes an account's settings, as another of its devices would. */
export async function publishSettings(
  relays: readonly TestRelay[],
  name: MemberName,
  settings: Parameters<typeof signSettingsDoc>[1],
  doc: SettingsDocName = 'metadata',
): Promise<void> {
  const { pubkey, secretKey } = memberNamed(name);
  const settingsRoot = settingsRootOf(name);
  const signer = new SecretKeySigner(secretKey);
  // Encrypted to the account's own public key, so that the account can read it back.
  const content = await signer.nip44.encrypt(pubkey, writeSettingsRoot(settingsRoot));
  // In whole seconds and a minute back, so an event stamped with the current time is newer:
  // 1_700_000_000_900 ms gives 1_699_999_940.
  const createdAt = Math.floor(Date.now() / 1_000) - 60;
  const root = { kind: APP_DATA_KIND, tags: settingsRootTags(), content, created_at: createdAt };
  const key = deriveSettingsKeyring(settingsRoot).settings[doc];
  const events = [await signer.signEvent(root), await signSettingsDoc(key, settings, createdAt, [])];
  for (const relay of relays) relay.add(...events);
}
