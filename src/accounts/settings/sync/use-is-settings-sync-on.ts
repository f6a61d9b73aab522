import { useSetting } from '#src/core/config/use-setting.ts';
import { useMetadataSettingsDoc } from '../documents/use-settings-doc.ts';

/**
 * Whether this account has synced settings and wants them to be written by themselves. The metadata document goes first:
 * other devices take all others for left-overs without it.
 */
export function useIsSettingsSyncOn(): boolean {
  const isWanted = useSetting('automaticSettingsSync');
  const { doc, hasNip44Support } = useMetadataSettingsDoc();
  return isWanted && hasNip44Support && doc !== undefined;
}
