import { useQuery } from '@tanstack/react-query';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { OutboxRecord } from '#src/core/publish/outbox-record.ts';
import { deleteOutboxRecord, listOutbox } from '#src/core/publish/outbox.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { sendStatusKey, unsentKey } from './message-keys.ts';
import type { SendStatus, SendStatuses } from './types.ts';
import { useSharedState } from './use-shared-state.ts';

/** `retried`: sending failed on this page, and the outbox keeps trying as long as it has the message. */
type Mark = SendStatus | 'retried';
type Marks = Readonly<Record<string, Mark | undefined>>;

const NO_MARKS: Marks = {};
const NOTHING_QUEUED: SendStatuses = {};
const POLL_MS = 5_000;

/**
 * The messages of a group that haven't reached its relay, including those of earlier visits that are still in the
 * outbox.
 */
export function useSendStatus(relayUrl: RelayUrl, groupId: string, kinds: readonly number[]) {
  const marks = useSharedState(sendStatusKey(relayUrl, groupId), NO_MARKS, { gcTime: Number.POSITIVE_INFINITY });
  const viewer = useCurrentUser().user?.pubkey;
  const isHere = ({ event, relay }: OutboxRecord) =>
    relay === relayUrl &&
    event.pubkey === viewer &&
    kinds.includes(event.kind) &&
    event.tags.some(([name, value]) => name === 'h' && value === groupId);
  const { data: queued = NOTHING_QUEUED, refetch } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: unsentKey(relayUrl, groupId),
    queryFn: async () => statusesOf((await listOutbox()).filter(isHere)),
    refetchInterval: ({ state }) => (isEmpty(state.data) && isEmpty(marks.get()) ? false : POLL_MS),
    gcTime: 0,
  });
  const mark = (id: string, next?: Mark) => marks.change((known) => withMark(known, id, next));
  return {
    status: combine(marks.value, queued),
    markPending: (id: string) => mark(id, 'pending'),
    markSent(id: string) {
      mark(id);
      if (queued[id]) void refetch();
    },
    async markFailed(id: string) {
      mark(id, 'failed');
      const { data } = await refetch();
      if (data?.[id]) mark(id, 'retried');
    },
    /** The message is never sent afterwards. */
    async discard(id: string) {
      mark(id);
      await deleteOutboxRecord(id);
      await refetch();
    },
  };
}

const statusesOf = (records: readonly OutboxRecord[]): SendStatuses =>
  Object.fromEntries(records.map(({ attempts, id }) => [id, attempts > 0 ? 'failed' : 'pending']));

function combine(marks: Marks, queued: SendStatuses): SendStatuses {
  const shown = Object.entries(marks).flatMap(([id, mark]): [string, SendStatus | undefined][] => {
    if (mark !== 'retried') return [[id, queued[id] === 'failed' ? 'failed' : mark]];
    return queued[id] ? [[id, 'failed']] : [];
  });
  return { ...queued, ...Object.fromEntries(shown) };
}

const isEmpty = (known: Readonly<Record<string, unknown>> = {}): boolean => Object.keys(known).length === 0;

const withMark = (known: Marks, id: string, next: Mark | undefined): Marks =>
  next ? { ...known, [id]: next } : Object.fromEntries(Object.entries(known).filter(([other]) => other !== id));
