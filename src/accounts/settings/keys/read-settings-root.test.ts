import 'fake-indexeddb/auto';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test, vi } from 'vitest';
import { SecretKeySigner } from '../../signers/secret-key-signer.ts';
import { forgetUnopenedRoots, readSettingsRoot } from './read-settings-root.ts';
import { APP_DATA_KIND, settingsRootTags, writeSettingsRoot } from './settings-root.ts';

test('a signer that slept is asked for the settings again when a person wants them, and not before', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const secretKey = generateSecretKey();
  const pubkey = getPublicKey(secretKey);
  const signer = new SecretKeySigner(secretKey);
  const content = await signer.nip44.encrypt(pubkey, writeSettingsRoot('ab'.repeat(32)));
  const root = { id: '1', pubkey, kind: APP_DATA_KIND, created_at: 1, tags: settingsRootTags(), content };
  const read = async () => (await readSettingsRoot({ query: async () => [root] }, signer, pubkey)).keyring;

  vi.spyOn(signer.nip44, 'decrypt').mockRejectedValueOnce(new Error('timed out'));
  expect(await read()).toBeUndefined();
  expect(await read()).toBeUndefined();
  forgetUnopenedRoots();
  expect(await read()).toBeDefined();
});
