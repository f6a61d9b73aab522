import { useCallback, useContext, useSyncExternalStore } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { readLocal } from '#src/core/local-storage.ts';
import { accountScopedKey, PAYMENTS_KEY } from '#src/core/names/storage-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { watchPaymentNotes } from './payment-notes.ts';

/** The logged-in account, if it has paid from this device. Others don't need the code that follows payments. */
export function usePayer(): Pubkey | undefined {
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const subscribe = useCallback(
    (listener: () => void) => (pubkey ? watchPaymentNotes(pubkey, listener) : () => {}),
    [pubkey],
  );
  const hasPaid = useSyncExternalStore(
    subscribe,
    () => pubkey !== undefined && readLocal(accountScopedKey(PAYMENTS_KEY, pubkey)) !== null,
  );
  return hasPaid ? pubkey : undefined;
}
