import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { translate } from '#src/i18n/translate.ts';
import { useListAccess } from '../own/use-list-access.ts';
import { paymentTargetsKey } from './payment-targets-key.ts';
import {
  type PaymentTarget,
  type PublishedTargets,
  publishPaymentTargets,
  readPaymentTargets,
} from './payment-targets.ts';

const NOT_LOGGED_IN = { id: 'usePaymentTargets.notLoggedIn', defaultMessage: 'You must be logged in.' };
const STALE_MS = 300_000;
const NO_TARGETS: PublishedTargets = { targets: [] };

/** How a user can be paid. */
export function usePaymentTargets(pubkey: string | undefined) {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const { data = NO_TARGETS, isLoading } = useQuery({
    queryKey: paymentTargetsKey(pubkey),
    queryFn: ({ signal }) => readPaymentTargets(nostr, eventStore, pubkey ?? '', signal),
    enabled: Boolean(pubkey),
    staleTime: STALE_MS,
  });
  return { ...data, isLoading };
}

export interface PaymentTargetsEdit {
  readonly targets: readonly PaymentTarget[];
  /** The methods that the user saw before the change. */
  readonly seen: readonly PaymentTarget[];
}

/** Publishes how the signed-in account can be paid. */
export function usePublishPaymentTargets() {
  const access = useListAccess();
  const queryClient = useQueryClient();
  const queryKey = paymentTargetsKey(access?.user.pubkey);
  return useMutation({
    networkMode: 'always',
    mutationFn: async ({ targets, seen }: PaymentTargetsEdit) => {
      if (!access) throw new Error(translate(NOT_LOGGED_IN));
      return publishPaymentTargets(access, targets, seen);
    },
    onMutate: async ({ targets }) => {
      await queryClient.cancelQueries({ queryKey });
      const before = queryClient.getQueryData<PublishedTargets>(queryKey);
      if (access) queryClient.setQueryData<PublishedTargets>(queryKey, { targets });
      return { before };
    },
    onError: (_error, _edit, context) => {
      if (context?.before) queryClient.setQueryData(queryKey, context.before);
      else void queryClient.resetQueries({ queryKey });
    },
    onSuccess: () => void queryClient.invalidateQueries({ queryKey }),
  });
}
