import { useMemo, useSyncExternalStore } from 'react';
import { dmRelaysOf, RELAY_SETTINGS } from '#src/core/config/account-relays.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useDmRelayList } from '#src/accounts/lists/dm-relays/use-dm-relay-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { openLoginKey } from '#src/accounts/login/login-record.ts';
import { getLogins, subscribeLogins } from '#src/accounts/login/logins.ts';
import type { Dm17Context } from '../types.ts';

/** Whether the signed-in account can read and write private messages. */
export const useHasNip44Signer = (): boolean => useCurrentUser().user?.signer.nip44 !== undefined;

/**
 * Undefined unless the signed-in account can read private messages. Returns the same object until something in it
 * changes.
 */
export function useDm17Context(): Dm17Context | undefined {
  const account = useDmAccount();
  return account?.signer.nip44 ? account : undefined;
}

/** Like `useDm17Context`, but for any signer. */
export function useDmAccount(): Dm17Context | undefined {
  const { nostr } = useNostr();
  const { user } = useCurrentUser();
  const [login] = useSyncExternalStore(subscribeLogins, getLogins);
  const settings = useSettings([...RELAY_SETTINGS, 'dmsDisabled']);
  const { relays: listed } = useDmRelayList();
  return useMemo(() => {
    if (!user) return undefined;
    const { method, pubkey, signer } = user;
    return {
      nostr,
      signer,
      self: pubkey,
      method,
      ...(login?.type === 'nsec' && login.pubkey === pubkey && { openSecretKey: () => openLoginKey(login) }),
      relays: settings.dmsDisabled ? [] : normalizeRelayList([...dmRelaysOf(settings), ...listed]),
    };
  }, [nostr, user, login, settings, listed]);
}
