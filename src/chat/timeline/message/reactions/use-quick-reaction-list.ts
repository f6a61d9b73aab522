import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import { selfStateRelays } from '#src/core/config/account-relays.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { quickReactionsKey } from '#src/core/names/query-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { queryRelaySet } from '#src/core/relay/relay-set-query.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  buildQuickReactionListTags,
  parseQuickReactionTags,
  QUICK_REACTIONS_KIND,
  type QuickReaction,
} from './quick-reaction-tags.ts';

const MESSAGES = messageDescriptorMap({
  signIn: { id: 'useQuickReactionList.signIn', defaultMessage: 'Sign in to choose quick reactions.' },
  unreachable: {
    id: 'useQuickReactionList.unreachable',
    defaultMessage: "Couldn't reach your relays to check your quick reactions. Nothing was changed.",
  },
  changedElsewhere: {
    id: 'useQuickReactionList.changedElsewhere',
    defaultMessage: 'Your quick reactions changed on another device. Check them and try again.',
  },
});

const READ_TIMEOUT_MS = 8_000;

interface QuickReactionList {
  /** The newest edition, or null when there has never been one. */
  readonly event: Rumor | null;
  readonly reactions: readonly QuickReaction[];
}
const NO_LIST: QuickReactionList = { event: null, reactions: [] };

const listOf = (event: Rumor | null): QuickReactionList =>
  event ? { event, reactions: parseQuickReactionTags(event) } : NO_LIST;

/** The list as the device knows it. Sync brings newer editions. */
export function useQuickReactionList() {
  const { user } = useContext(CurrentUserContext);
  const eventStore = useEventStore();
  const { data = NO_LIST, isFetched } = useQuery({
    queryKey: quickReactionsKey(user?.pubkey),
    queryFn: async () => listOf(newestOf(await readStored(eventStore, user?.pubkey))),
    enabled: Boolean(user),
    staleTime: Infinity,
    networkMode: 'always',
  });
  return { ...data, isFetched };
}

/** The list in the query cache is now the newer one. */
export class QuickReactionsChangedError extends Error {
  override readonly name = 'QuickReactionsChangedError';
}

export interface QuickReactionChange {
  readonly reactions: readonly QuickReaction[];
  /** The id of the edition that the person was shown, or null when there was none. */
  readonly basis: string | null;
}

/** Never replaces an edition that the person has not seen. */
export function useSaveQuickReactionList() {
  const { user } = useContext(CurrentUserContext);
  const { config } = useAppContext();
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const { mutateAsync: publish } = useNostrPublish();
  return useMutation({
    networkMode: 'always',
    mutationFn: async ({ reactions, basis }: QuickReactionChange) => {
      if (!user) throw new Error(translate(MESSAGES.signIn));
      const { pubkey } = user;
      const queryKey = quickReactionsKey(pubkey);
      const filter = { kinds: [QUICK_REACTIONS_KIND], authors: [pubkey], limit: 1 };
      const signal = AbortSignal.timeout(READ_TIMEOUT_MS);
      const [{ events, answered }, stored] = await Promise.all([
        queryRelaySet(nostr, selfStateRelays(config, pubkey), [filter], signal),
        readStored(eventStore, pubkey),
      ]);
      if (answered.length === 0) throw new Error(translate(MESSAGES.unreachable));

      const cached = queryClient.getQueryData<QuickReactionList>(queryKey)?.event;
      const own = events.filter((event) => event.kind === QUICK_REACTIONS_KIND && event.pubkey === pubkey);
      const current = newestOf([...own, ...stored, ...(cached ? [cached] : [])]);
      if ((current?.id ?? null) !== basis) {
        queryClient.setQueryData(queryKey, listOf(current));
        throw new QuickReactionsChangedError(translate(MESSAGES.changedElsewhere));
      }
      return publish({
        kind: QUICK_REACTIONS_KIND,
        content: current?.content ?? '',
        tags: buildQuickReactionListTags(current, reactions),
        created_at: Math.max(nowSeconds(), (current?.created_at ?? 0) + 1),
        ...(current && { prev: current }),
        relays: answered,
        inheritPendingTargets: false,
        onSigned: (event) => void queryClient.setQueryData(queryKey, listOf(event)),
      });
    },
  });
}

async function readStored(eventStore: Promise<EventStore>, pubkey: string | undefined): Promise<readonly Rumor[]> {
  if (!pubkey) return [];
  return (await eventStore).query([{ kinds: [QUICK_REACTIONS_KIND], authors: [pubkey] }]);
}

const newestOf = (editions: readonly Rumor[]): Rumor | null => editions.toSorted(newerFirst)[0] ?? null;
