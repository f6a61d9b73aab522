import { useSetting } from '#src/core/config/use-setting.ts';
import { useMetadataSettingsDoc } from '../documents/use-settings-doc.ts';

/**
 * Whether this account has synced settings and wants them to be written automatically. The metadata document is written
 * first: without it, other devices would ignore all others as leftovers.
 */
export function useIsSettingsSyncOn(): boolean {
  const isWanted = useSetting('automaticSettingsSync');
  const { doc, hasNip44Support } = useMetadataSettingsDoc();
  return isWanted && hasNip44Support && doc !== undefined;
}
