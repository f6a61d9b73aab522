// Relays that were down or busy when the account's lists or settings changed get the current ones as soon as they answer
// again. Otherwise these would be lost together with the other relays.
import { useEffect, useEffectEvent } from 'react';
import { dueMissedRelays, missedRelaysReady, noteAskedMissedRelay } from '#src/accounts/lists/own/missed-relays.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSettingsKeys } from '#src/accounts/settings/keys/use-settings-keys.ts';
import { selfStateRelays } from '#src/core/config/account-relays.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { watchUnsent } from '#src/core/publish/watch-unsent.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import { copySetup, type SetupAccess } from './copy-setup.ts';
import { useSetupAction } from './use-setup-access.ts';

const NOT_LOGGED_IN = { id: 'useSettingsKeys.notLoggedIn', defaultMessage: 'Not logged in' };

export function CompleteRelays(): null {
  const pubkey = useCurrentUser().user?.pubkey;
  const { isFetched } = useSettingsKeys();
  const { getConfig } = useAppContext();
  const act = useSetupAction(NOT_LOGGED_IN);
  const complete = useEffectEvent((lacking: readonly RelayUrl[]) => act((access) => completeRelays(access, lacking)));
  const findDue = useEffectEvent((account: Pubkey) => relaysToComplete(account, selfStateRelays(getConfig(), account)));
  useEffect(() => {
    if (!pubkey || !isFetched) return undefined;
    return watchMissedRelays(() => findDue(pubkey), complete);
  }, [pubkey, isFetched]);
  return null;
}

export const watchMissedRelays = (
  findDue: () => readonly RelayUrl[],
  complete: (lacking: readonly RelayUrl[]) => Promise<void>,
): Release =>
  watchUnsent({
    ready: missedRelaysReady,
    isWaiting: () => findDue().length > 0,
    send: () =>
      void complete(findDue()).catch((error: unknown) => syncLog('relays', `not completed: ${reasonOf(error)}`)),
  });

/** `relays`: those that the account uses now. Any others get nothing. */
export const relaysToComplete = (pubkey: Pubkey, relays: readonly RelayUrl[]): readonly RelayUrl[] =>
  dueMissedRelays(pubkey, relays).filter((url) => !isRelayCoolingDown(url));

/** Relays that don't answer are asked again later. */
export async function completeRelays(access: SetupAccess, lacking: readonly RelayUrl[]): Promise<void> {
  let answered: readonly RelayUrl[] = [];
  try {
    ({ answered } = await copySetup(access, lacking));
  } finally {
    for (const url of lacking) noteAskedMissedRelay(access.user.pubkey, url, answered.includes(url));
  }
}
