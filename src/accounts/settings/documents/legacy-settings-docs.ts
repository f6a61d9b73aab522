// Older builds signed the settings documents with the account's own key. They are read and copied, but never written.
import { APP_ID } from '#src/core/config/build-config.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { SETTINGS_DOC_NAMES, type SettingsDocName } from '../keys/settings-keyring.ts';
import { APP_DATA_KIND } from '../keys/settings-root.ts';

export const legacySettingsDocTag = (name: SettingsDocName): string => `${APP_ID}/${name}`;
export const LEGACY_SETTINGS_DOC_TAGS: readonly string[] = SETTINGS_DOC_NAMES.map(legacySettingsDocTag);

export const settingsDocNameForLegacyTag = (d: string): SettingsDocName | undefined =>
  SETTINGS_DOC_NAMES.find((name) => legacySettingsDocTag(name) === d);

export async function hasLegacySettingsDoc(store: Pick<EventStore, 'query'>, pubkey: string): Promise<boolean> {
  const filter = { kinds: [APP_DATA_KIND], authors: [pubkey], '#d': LEGACY_SETTINGS_DOC_TAGS, limit: 1 };
  const found = await store.query([filter]).catch(() => []);
  return found.length > 0;
}
