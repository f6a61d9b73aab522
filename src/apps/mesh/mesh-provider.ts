import { useEffect } from 'react';
import { onBeforeAccountExit } from '#src/accounts/login/account-exit.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { useCurrentUserProfile } from '#src/core/profiles/use-author.ts';
import { profileNickname } from './mesh-identity.ts';
import { meshRadio } from './mesh-radio.ts';

/** Keeps the radio in the state that the account's settings ask for, whichever page is open. */
export function MeshProvider(): null {
  const { meshEnabled: enabled, meshIncognito: incognito } = useSettings(['meshEnabled', 'meshIncognito']);
  const { metadata, user } = useCurrentUserProfile();
  const profileName = user ? profileNickname(user.pubkey, metadata) : '';
  useEffect(() => meshRadio.want({ enabled, incognito, profileName }), [enabled, incognito, profileName]);
  useEffect(() => {
    const stopWatching = meshRadio.watch();
    const forgetHook = onBeforeAccountExit(() => meshRadio.leave());
    return () => {
      forgetHook();
      stopWatching();
    };
  }, []);
  return null;
}
