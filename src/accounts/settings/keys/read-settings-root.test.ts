import 'fake-indexeddb/auto';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test, vi } from 'vitest';
import { SecretKeySigner } from '../../signers/secret-key-signer.ts';
import { SignerSilentError } from '../../signers/signer-silence.ts';
import { forgetUnopenedRoots, readSettingsRoot } from './read-settings-root.ts';
import { APP_DATA_KIND, settingsRootTags, writeSettingsRoot } from './settings-root.ts';

test.each([
  ['refuses to decrypt the settings root is asked again only after forgetUnopenedRoots', new Error('no'), false],
  ['times out is asked again by the next readSettingsRoot', new SignerSilentError('timed out'), true],
])('a signer that %s', async (_, failure, isLate) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const secretKey = generateSecretKey();
  const pubkey = getPublicKey(secretKey);
  const signer = new SecretKeySigner(secretKey);
  const content = await signer.nip44.encrypt(pubkey, writeSettingsRoot('ab'.repeat(32)));
  const root = { id: '1', pubkey, kind: APP_DATA_KIND, created_at: 1, tags: settingsRootTags(), content };
  const read = () => readSettingsRoot({ query: async () => [root] }, signer, pubkey);

  vi.spyOn(signer.nip44, 'decrypt').mockRejectedValueOnce(failure);
  expect((await read()).isLate === true).toBe(isLate);
  expect((await read()).keyring !== undefined).toBe(isLate);
  forgetUnopenedRoots();
  expect((await read()).keyring).toBeDefined();
});
