import { useCallback } from 'react';
import { savePushPrefs } from '#src/core/config/account-config.ts';
import type { PushPrefs } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';

/** What the account wants to be notified about, on all its devices. */
export function usePushPrefs() {
  const { updateConfig } = useAppContext();
  const prefs = useSetting('pushPrefs');
  const pubkey = useCurrentUser().user?.pubkey;
  const setPrefs = useCallback(
    (pushPrefs: PushPrefs) => {
      savePushPrefs(pushPrefs, pubkey);
      updateConfig((current) => ({ ...current, pushPrefs }));
    },
    [pubkey, updateConfig],
  );
  return { prefs, setPrefs };
}
