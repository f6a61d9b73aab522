import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo, useRef, useState } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { fnv1a32 } from '#src/core/fnv1a.ts';
import { LEGACY_DM_SCOPE } from '#src/core/names/wire-scopes.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { shareRowsById } from '#src/chat/timeline/fold/share-rows.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import type { Dm17Context } from '../types.ts';
import { legacyFilters, type StoredMessages } from './legacy-messages.ts';
import { LegacySource, PAGE_MESSAGES, type PullFloors } from './legacy-source.ts';

/** Old-style messages between an account and others, as stored on this device. */
const legacyMessagesKey = (pubkey = '', subject = '') => ['dm', 'messages', pubkey, subject] as const;
/** The state of fetching them from relays. */
const legacyPullKey = (pubkey = '', subject = '', relays: readonly string[] = []) =>
  ['dm', 'pull', pubkey, subject, relays.join(',')] as const;

interface LegacySubject {
  /** The authors whose messages to the account are included. */
  readonly from: readonly string[];
  /** The recipient of the account's messages; all recipients when undefined. */
  readonly to?: Pubkey;
  readonly floors: PullFloors;
}

interface LegacyMessages {
  /** Newest first. */
  readonly events: readonly Rumor[];
  readonly isLoading: boolean;
  /** Whether the relays are being queried for the first time. */
  readonly isPulling: boolean;
  /** Whether a relay has answered. */
  readonly isPulled: boolean;
  readonly loadOlder: () => Promise<number>;
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
}

const STALE_MS = 10_000;
const PULL_STALE_MS = 30_000;
/** One step reads a page from each relay, which may contain nothing new. */
const MAX_STEPS = 10;
const NONE: readonly Rumor[] = [];

/** Old-style messages as stored on this device. Also fetches missing ones from the relays. */
export function useLegacyMessages(
  context: Dm17Context | undefined,
  subject: LegacySubject | undefined,
): LegacyMessages {
  const queryClient = useQueryClient();
  const eventStore = useEventStore();
  const self = context?.self;
  const from = subject?.from.join();
  const to = subject?.to;
  const floors = subject?.floors;
  const source = useMemo(() => {
    if (!context || from === undefined || !floors) return undefined;
    const filters = legacyFilters(context.self, from.split(',').filter(Boolean), to);
    return new LegacySource(context, eventStore, filters, floors);
  }, [context, eventStore, floors, from, to]);

  const name = to ?? String(fnv1a32(from ?? ''));
  const messagesKey = legacyMessagesKey(self, name);
  const pullKey = legacyPullKey(self, name, context?.relays);
  const { data, isLoading } = useQuery<StoredMessages>({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: messagesKey,
    queryFn: source
      ? ({ signal }) => {
          const known = queryClient.getQueryData<StoredMessages>(messagesKey);
          return source.readStored(known?.limit ?? PAGE_MESSAGES, { signal });
        }
      : skipToken,
    staleTime: STALE_MS,
    // Keeps the current messages while those of an additional user are loading.
    placeholderData: (before, query) => (query?.queryKey[2] === self && !to ? before : undefined),
    structuralSharing: shareMessages,
  });
  const pull = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: pullKey,
    queryFn: source
      ? async ({ signal }) => {
          if (!(await source.fetchNew(signal))) throw new Error('No relay has answered');
          await queryClient.invalidateQueries({ queryKey: messagesKey });
          return { hasMore: source.hasMore };
        }
      : skipToken,
    staleTime: PULL_STALE_MS,
  });
  useWireScopes((scopes) => {
    if (scopes.has(LEGACY_DM_SCOPE)) void queryClient.invalidateQueries({ queryKey: messagesKey });
  });

  const running = useRef<Promise<number>>(undefined);
  const [isLoadingOlder, setIsLoadingOlder] = useState(false);
  const load = async (older: LegacySource): Promise<number> => {
    setIsLoadingOlder(true);
    try {
      const known = data ?? (await older.readStored(PAGE_MESSAGES));
      const next = await readOlder(older, known);
      queryClient.setQueryData<StoredMessages>(messagesKey, next);
      queryClient.setQueryData(pullKey, { hasMore: older.hasMore });
      return next.events.length - known.events.length;
    } catch {
      return 0; // Scrolling on tries again.
    } finally {
      running.current = undefined;
      setIsLoadingOlder(false);
    }
  };
  return {
    events: data?.events ?? NONE,
    isLoading,
    isPulling: pull.isLoading,
    isPulled: pull.isSuccess,
    loadOlder: async () => (source ? (running.current ??= load(source)) : 0),
    hasMore: source !== undefined && (data?.isWhole === false || pull.data?.hasMore !== false),
    isLoadingOlder,
  };
}

/** Continues until something new is found, first on the device, then on the relays. */
async function readOlder(source: LegacySource, known: StoredMessages): Promise<StoredMessages> {
  let next = known;
  for (let step = 0; step < MAX_STEPS && next.events.length <= known.events.length; step++) {
    if (next.isWhole && !(source.hasMore && (await source.fetchOlder()))) break;
    next = await source.readStored(next.limit + PAGE_MESSAGES);
  }
  return next;
}

function shareMessages(before: unknown, next: unknown): StoredMessages {
  const [known, read] = [before as StoredMessages | undefined, next as StoredMessages];
  const events = shareRowsById(known?.events, read.events) as readonly Rumor[];
  const isSame = events === known?.events && read.limit === known.limit && read.isWhole === known.isWhole;
  return isSame ? known : { ...read, events };
}
