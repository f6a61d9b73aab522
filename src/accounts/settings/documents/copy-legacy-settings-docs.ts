import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import { SETTINGS_DOC_NAMES } from '../keys/settings-keyring.ts';
import { legacySplitFallback, readSettingsDocVersions } from './read-settings-doc.ts';
import { type SettingsDocAccess, writeSettingsDoc } from './write-settings-doc.ts';

/**
 * Copies documents of older builds to the account's new root. A failing document doesn't stop the others, except the
 * first: without it, other devices would ignore the rest as leftovers.
 */
export async function copyLegacySettingsDocs(access: SettingsDocAccess): Promise<void> {
  const { store, user, keys } = access;
  const { pubkey, signer } = user;
  const metadata = (await readSettingsDocVersions({ store, signer, pubkey, keys }, 'metadata')).find(
    ({ event }) => event.pubkey === pubkey,
  );
  for (const name of SETTINGS_DOC_NAMES) {
    try {
      await writeSettingsDoc(access, name, ([newest]) => {
        const isCopied = newest && newest.event.pubkey !== pubkey;
        return isCopied ? undefined : legacySplitFallback(name, newest, metadata)?.doc;
      });
    } catch (error) {
      console.warn(`Copying ${name} settings incomplete:`, error);
      if (name === 'metadata' && !isPublishQueuedError(error)) return;
    }
  }
}
