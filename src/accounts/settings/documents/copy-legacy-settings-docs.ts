import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import { SETTINGS_DOC_NAMES } from '../keys/settings-keyring.ts';
import { legacySplitFallback, readSettingsDocVersions } from './read-settings-doc.ts';
import { type SettingsDocAccess, writeSettingsDoc } from './write-settings-doc.ts';

/**
 * Brings what older builds have written under the account's new root. A document that fails keeps none back but the first:
 * without it other devices take the others for left-overs.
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
