import { useSetting } from '#src/core/config/use-setting.ts';
import { useMetadataSettingsDoc } from '../documents/use-settings-doc.ts';
import { useSettingsKeys } from '../keys/use-settings-keys.ts';

/** Whether this account has synced settings and wants them to be written by themselves. */
export function useIsSettingsSyncOn(): boolean {
  const isWanted = useSetting('automaticSettingsSync');
  const { keys } = useSettingsKeys();
  const { doc, hasNip44Support } = useMetadataSettingsDoc();
  return isWanted && hasNip44Support && (keys.keyring !== undefined || doc !== undefined);
}
