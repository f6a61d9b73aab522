import { useContext, useEffect } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { ConfigDoc } from './config-doc.ts';
import { CONFIG_DOC_NAMES } from './config-fields.ts';

/**
 * Remembers the settings with which an account comes to this device. The services that sync them begin later, and would
 * take what somebody has chosen until then for something old.
 */
export function SettingsBeginning(): null {
  const { updateConfig } = useAppContext();
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  useEffect(() => {
    if (pubkey) for (const name of CONFIG_DOC_NAMES) new ConfigDoc(name, pubkey, updateConfig).begin();
  }, [pubkey, updateConfig]);
  return null;
}
