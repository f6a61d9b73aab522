// The signed-in accounts and their signers.
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { CurrentUser, SignedInUser } from '#src/core/contracts/account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import type { AuthAccount } from '#src/core/relay/user-auth.ts';
import { requireAccountInUse } from '../signers/left-accounts.ts';
import { createSigner, createUserSigner } from './create-signer.ts';
import { openLoginSecret, type LoginRecord } from './login-record.ts';
import { getLogins, subscribeLogins } from './logins.ts';

/** By login id. Signers have caches and connections, so there is one per login for the lifetime of the page. */
const users = new Map<string, SignedInUser>();
const relayAccounts = new Map<string, AuthAccount>();
let current: { readonly logins: readonly LoginRecord[]; readonly value: CurrentUser } | undefined;

/** For use outside components. Inside, use `useCurrentUser`. */
export function getCurrentUser(): CurrentUser {
  const logins = getLogins();
  if (current?.logins !== logins) {
    const all = logins.map(userOf);
    current = { logins, value: { user: all[0], users: all } };
  }
  return current.value;
}

export const useCurrentUser = (): CurrentUser => useSyncExternalStore(subscribeLogins, getCurrentUser);

/**
 * The secret key of the active account in text form, if it is stored on this device. Undefined until it has been
 * decrypted.
 */
export function useActiveNsec(): { readonly nsec: string; readonly pubkey: Pubkey } | undefined {
  const [active] = useSyncExternalStore(subscribeLogins, getLogins);
  const [opened, setOpened] = useState<{ readonly login: LoginRecord; readonly nsec: string }>();
  useEffect(() => {
    if (active?.type !== 'nsec') return undefined;
    let isWanted = true;
    openLoginSecret(active).then(
      (nsec) => isWanted && setOpened({ login: active, nsec }),
      () => {}, // Without the key there is nothing to show or to back up.
    );
    return () => {
      isWanted = false;
    };
  }, [active]);
  return opened && opened.login === active ? { nsec: opened.nsec, pubkey: active.pubkey } : undefined;
}

/** The account that logs in to relays: the active one. */
export const useRelayAccount = (): AuthAccount | undefined => useSyncExternalStore(subscribeLogins, getRelayAccount);

function getRelayAccount(): AuthAccount | undefined {
  const [login] = getLogins();
  if (!login) return undefined;
  let account = relayAccounts.get(login.id);
  if (!account) {
    const { pubkey, type } = login;
    // A separate signer, so that relay logins waiting for approval don't delay the user's own requests.
    const signer = createSigner(login);
    const signEvent: Signer['signEvent'] = async (template) => {
      requireAccountInUse(pubkey);
      return signer.signEvent(template);
    };
    account = { pubkey, signer: { signEvent }, isLocalKey: type === 'nsec' };
    relayAccounts.set(login.id, account);
  }
  return account;
}

function userOf(login: LoginRecord): SignedInUser {
  let user = users.get(login.id);
  if (!user)
    users.set(login.id, (user = { method: login.type, pubkey: login.pubkey, signer: createUserSigner(login) }));
  return user;
}
