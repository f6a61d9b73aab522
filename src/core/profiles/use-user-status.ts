import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { isPublishQueuedError } from '../contracts/errors.ts';
import type { NostrFilter, Rumor } from '../contracts/events.ts';
import { CurrentUserContext } from '../publish/current-user-context.ts';
import { useNostrPublish } from '../publish/use-nostr-publish.ts';
import type { EventStore } from '../contracts/store.ts';
import { newerFirst } from '../relay/newest-editions.ts';
import { useNostr } from '../relay/nostr-provider.tsx';
import { useEventStore } from '../store/use-event-store.tsx';
import { useWakeAt } from '../use-wake-at.ts';
import { useLocalStoreSeed } from './use-local-store-seed.ts';
import { isStatusExpired, parseUserStatus, USER_STATUS_KIND, type UserStatus } from './user-status.ts';

const userStatusQueryKey = (type: string, pubkey = '') => ['user-status', type, pubkey] as const;

type StatusData = { readonly status?: UserStatus };

const GENERAL = 'general';
const KEPT_MS = 600_000;
const LOOKUP_TIMEOUT_MS = 3_000;

const eventOf = ({ status }: StatusData): Rumor | undefined => status?.event;

const statusFilter = (type: string, pubkey: string | undefined): NostrFilter => ({
  kinds: [USER_STATUS_KIND],
  authors: pubkey ? [pubkey] : [],
  '#d': [type],
});

/** This device may have a newer status that hasn't reached the relays yet. */
async function newestStatus(store: EventStore, filter: NostrFilter, found: Rumor | undefined) {
  const stored = await store.query([filter]).catch(() => []);
  return [...(found ? [found] : []), ...stored].toSorted(newerFirst)[0];
}

export function useUserStatus(pubkey: string | undefined, type = GENERAL) {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const queryKey = userStatusQueryKey(type, pubkey);
  const filter = statusFilter(type, pubkey);

  useLocalStoreSeed({ queryKey: pubkey ? queryKey : undefined, filter, toData: parseUserStatus, getEvent: eventOf });
  const query = useQuery<StatusData>({
    queryKey,
    queryFn: async ({ signal }) => {
      const [found] = await nostr.query([{ ...filter, limit: 1 }], { signal });
      const cached = queryClient.getQueryData<StatusData>(queryKey);
      if (!found && cached?.status) return cached;
      const store = await eventStore;
      if (found) store.event(found).catch(() => {}); // Caching is optional, since the relays have it.
      const newest = await newestStatus(store, filter, found);
      return newest ? parseUserStatus(newest) : {};
    },
    enabled: Boolean(pubkey),
    staleTime: Infinity,
    gcTime: KEPT_MS,
    refetchOnWindowFocus: false,
    retry: 1,
  });

  // Most statuses expire while the page is open.
  const { status } = query.data ?? {};
  useWakeAt(status?.expiration && status.expiration * 1_000, () => {
    if (status && isStatusExpired(status)) queryClient.setQueryData<StatusData>(queryKey, {});
  });
  return query;
}

export interface StatusChange {
  /** An empty text clears the status. */
  readonly content: string;
  readonly link?: string;
  readonly type?: string;
  readonly emojiTags?: readonly (readonly string[])[];
}

/** Publishes the signed-in account's status. */
export function useSetUserStatus() {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const { user } = useContext(CurrentUserContext);
  const { mutateAsync: publish } = useNostrPublish();
  return useMutation({
    networkMode: 'always',
    mutationFn: async ({ content, link = '', type = GENERAL, emojiTags = [] }: StatusChange) => {
      const text = content.trim();
      const details = text ? [...(link.trim() ? [['r', link.trim()]] : []), ...emojiTags] : [];
      const filter = statusFilter(type, user?.pubkey);
      const signal = AbortSignal.timeout(LOOKUP_TIMEOUT_MS);
      const [found] = await nostr.query([{ ...filter, limit: 1 }], { signal }).catch(() => []);
      // The new status must be dated after the old one. Otherwise a status from a clock that ran ahead would outlast it
      // on every relay.
      const prev = await newestStatus(await eventStore, filter, found);
      const tags = [['d', type], ...details];
      const publishing = publish({ kind: USER_STATUS_KIND, content: text, tags, ...(prev && { prev }) });
      const event = await publishing.catch((error: unknown) => {
        if (isPublishQueuedError(error)) return error.event; // The outbox sends it.
        throw error;
      });
      if (user) queryClient.setQueryData<StatusData>(userStatusQueryKey(type, user.pubkey), parseUserStatus(event));
      return event;
    },
  });
}
