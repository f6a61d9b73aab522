import { useEffect, useState, useSyncExternalStore } from 'react';
import type { LoginRecord } from '#src/accounts/login/login-record.ts';
import { getLogins, subscribeLogins } from '#src/accounts/login/logins.ts';
import { openOwnKeys } from '../push/policy/own-keys.ts';
import type { NativeSignerConfig } from './types.ts';

/** How the service can sign and decrypt for the active account. Undefined until that is known, null when it can't. */
export function useNativeSigner(): NativeSignerConfig | null | undefined {
  const [login] = useSyncExternalStore(subscribeLogins, getLogins);
  const [opened, setOpened] = useState<{ readonly login: LoginRecord; readonly signer: NativeSignerConfig | null }>();
  useEffect(() => {
    if (!login) return undefined;
    let isWanted = true;
    void openNativeSigner(login).then((signer) => isWanted && setOpened({ login, signer }));
    return () => {
      isWanted = false;
    };
  }, [login]);
  return opened?.login === login ? opened?.signer : undefined;
}

async function openNativeSigner(login: LoginRecord): Promise<NativeSignerConfig | null> {
  if (login.type === 'x-android-signer') return { type: 'amber', packageName: login.data.packageName };
  const { nip46, sk } = await openOwnKeys();
  if (sk) return { type: 'key', sk };
  if (!nip46) return null;
  const { bunkerPubkey: bunkerPk, clientSk, relays } = nip46;
  return { type: 'nip46', clientSk, bunkerPk, relays };
}
