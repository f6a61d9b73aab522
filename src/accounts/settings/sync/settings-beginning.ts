import { useContext, useEffect } from 'react';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { settingsEditionsKey } from '#src/core/names/storage-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { CONFIG_DOC_NAMES, pickDocFields } from './config-fields.ts';
import { openEditionLog } from './stored-editions.ts';

/**
 * Records the settings with which an account starts on this device. The sync services start later. Without this record
 * they would treat changes made until then as old values.
 */
export function SettingsBeginning(): null {
  const { getConfig } = useAppContext();
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  useEffect(() => {
    if (!pubkey || pubkey !== getActivePubkey()) return;
    for (const name of CONFIG_DOC_NAMES) {
      openEditionLog(settingsEditionsKey(name, pubkey), pickDocFields(getConfig(), name));
    }
  }, [pubkey, getConfig]);
  return null;
}
