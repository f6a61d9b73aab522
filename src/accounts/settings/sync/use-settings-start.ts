import { useContext } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useMetadataSettingsDoc } from '../documents/use-settings-doc.ts';
import { isRootRefused } from '../keys/root-refusal.ts';
import { useSettingsKeys } from '../keys/use-settings-keys.ts';
import { ConfigDoc } from './config-doc.ts';

/**
 * Creates an account's first synced settings. Call `start` when the user has changed a setting. Until then nothing is
 * written, and no signer is asked.
 */
export function useSettingsStart() {
  const { updateConfig } = useAppContext();
  const isWanted = useSetting('automaticSettingsSync');
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const { ensure, keys } = useSettingsKeys();
  const { doc, hasNip44Support, isFetched, update } = useMetadataSettingsDoc();
  return {
    /** Whether the account has none yet, as far as this device knows. */
    canStart: isWanted && hasNip44Support && isFetched && doc === undefined && !keys.isLate,
    start: async (): Promise<void> => {
      if (!pubkey) return;
      if (isRootRefused(pubkey)) throw new Error('The signer has refused to begin synced settings');
      await ensure(true);
      // Another device may have been faster.
      await update((editions) =>
        editions.length > 0 ? undefined : new ConfigDoc('metadata', pubkey, updateConfig).chosen(),
      );
    },
  };
}
