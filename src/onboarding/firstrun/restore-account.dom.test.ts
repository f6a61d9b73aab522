import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  type AccountNetwork,
  edition,
  pubkey,
  startAccountNetwork,
  user,
} from '#src/accounts/lists/own/account-device.fixture.ts';
import { signSettingsDoc } from '#src/accounts/settings/documents/write-settings-doc.ts';
import { deriveSettingsKeyring } from '#src/accounts/settings/keys/settings-keyring.ts';
import { APP_DATA_KIND, settingsRootTags, writeSettingsRoot } from '#src/accounts/settings/keys/settings-root.ts';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import { restoreAccount } from './restore-account.ts';

const ROOT = 'a'.repeat(64);

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
  vi.restoreAllMocks(); // Restores the normal timeouts, because a busy machine may be slow.
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  setActivePubkey(pubkey);
});
afterEach(async () => {
  await network.close();
  vi.unstubAllGlobals();
});

test('restoreAccount loads settings from relays that only the account’s relay list names', async () => {
  const [asked, own] = network.relays;
  asked.add(edition({ kind: RELAY_LIST_KIND, tags: [['r', own.url]] }));
  // The relay list arrives only after the device has looked for settings on the relays that it knows.
  let hasSearched = false;
  asked.script({
    holdRequests: (filters) => {
      hasSearched ||= filters.some(({ kinds }) => kinds?.includes(APP_DATA_KIND));
      return vi.waitUntil(() => hasSearched);
    },
  });
  const content = await user.signer.nip44!.encrypt(pubkey, writeSettingsRoot(ROOT));
  const { metadata } = deriveSettingsKeyring(ROOT).settings;
  own.add(
    edition({ kind: APP_DATA_KIND, tags: settingsRootTags(), content }),
    await signSettingsDoc(metadata, { theme: 'light' }, 1_000, []),
  );

  const { nostr } = await network.openDevice();
  const settings = settingsOf({ appRelays: [asked.url] });
  await restoreAccount(nostr, settings, user);
  await vi.waitFor(() => expect(settings.getConfig().theme).toBe('light'));
});
