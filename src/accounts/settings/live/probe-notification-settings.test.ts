import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  type AccountNetwork,
  edition,
  loseRelay,
  seal,
  startAccountNetwork,
  user,
} from '../../lists/own/account-device.fixture.ts';
import { legacySettingsDocTag } from '../documents/legacy-settings-docs.ts';
import { deriveSettingsKeyring, NO_SETTINGS_KEYS } from '../keys/settings-keyring.ts';
import { APP_DATA_KIND, settingsRootTags } from '../keys/settings-root.ts';
import { probeNotificationSettings } from './probe-notification-settings.ts';

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

const KEYS = { keyring: deriveSettingsKeyring('a'.repeat(64)), previous: [] };
const ROOT = settingsRootTags();
const METADATA = [['d', legacySettingsDocTag('metadata')]];
const LEVELS = { notifLevels: { 't2:a': 'all' } };

test.each([
  ['absent', 'when there is nothing', undefined, NO_SETTINGS_KEYS],
  ['absent', 'when the documents of older builds say nothing of them', [METADATA, { theme: 'dark' }], NO_SETTINGS_KEYS],
  ['present', 'when those do', [METADATA, LEVELS], NO_SETTINGS_KEYS],
  ['unknown', 'under a root that this device can not open', [ROOT, {}], NO_SETTINGS_KEYS],
  ['absent', 'under a root that has none', [ROOT, {}], KEYS],
] as const)('probeNotificationSettings returns %s %s', async (expected, _, stored, keys) => {
  const { eventStore, nostr, relays } = await network.openDevice();
  const probe = () => probeNotificationSettings(nostr, relays, user, keys, AbortSignal.timeout(4_000));
  if (stored) {
    const [tags, content] = stored;
    const event = edition({ kind: APP_DATA_KIND, tags: tags.map((tag) => [...tag]), content: await seal(content) });
    network.relays[1].add(event);
  }
  expect(await probe()).toBe(expected);
  network.relays[0].script({ silent: true });
  expect(await probe()).toBe('unknown');
  loseRelay(network.relays[0]);
  expect(await probe()).toBe(expected);
  expect(await (await eventStore).query([{ kinds: [APP_DATA_KIND] }])).toEqual([]);
});
