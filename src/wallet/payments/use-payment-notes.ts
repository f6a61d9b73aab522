import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext, useEffect } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { type PaymentNote, paymentNotesOf, watchPaymentNotes } from './payment-notes.ts';

const NONE: readonly PaymentNote[] = [];
const paymentNotesKey = (pubkey = '') => ['payment-notes', pubkey] as const;

/**
 * Recent payments of the logged-in account on this device. `isLoading`: whether it is still unknown what is under way.
 */
export function usePaymentNotes() {
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const queryClient = useQueryClient();
  useEffect(
    () =>
      pubkey
        ? watchPaymentNotes(pubkey, () => void queryClient.invalidateQueries({ queryKey: paymentNotesKey(pubkey) }))
        : undefined,
    [pubkey, queryClient],
  );
  const { data = NONE, isLoading } = useQuery({
    queryKey: paymentNotesKey(pubkey),
    queryFn: () => paymentNotesOf(pubkey ?? '').list(),
    enabled: pubkey !== undefined,
    networkMode: 'always',
    // Changes are only noticed while a component uses this.
    gcTime: 0,
  });
  return { notes: data, isLoading };
}
