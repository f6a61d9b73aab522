import { useQuery } from '@tanstack/react-query';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { OutboxRecord } from '#src/core/publish/outbox-record.ts';
import { deleteOutboxRecord, listOutbox, readOutboxRecord } from '#src/core/publish/outbox.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { sendStatusKey, unsentKey } from './message-keys.ts';
import type { SendStatus, SendStatuses } from './types.ts';
import { useSharedState } from './use-shared-state.ts';

const NOTHING_UNSENT: SendStatuses = {};
const NO_IDS: readonly string[] = [];
const LOOK_AGAIN_MS = 5_000;

/** What of a group's messages has not reached its relay, also from earlier visits: the outbox goes on trying. */
export function useSendStatus(relayUrl: RelayUrl, groupId: string, kinds: readonly number[]) {
  const marks = useSharedState(sendStatusKey(relayUrl, groupId), NOTHING_UNSENT, { gcTime: Number.POSITIVE_INFINITY });
  const viewer = useCurrentUser().user?.pubkey;
  const waiting = useSharedState(unsentKey(relayUrl, groupId), NO_IDS);
  const setStatus = (id: string, status?: SendStatus) => {
    if (marks.get()[id] !== status) marks.change((known) => withStatus(known, id, status));
  };
  const isHere = ({ event, relay }: OutboxRecord) =>
    relay === relayUrl &&
    event.pubkey === viewer &&
    kinds.includes(event.kind) &&
    event.tags.some(([name, value]) => name === 'h' && value === groupId);
  useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: [...unsentKey(relayUrl, groupId), 'outbox'],
    queryFn: async () => {
      const records = (await listOutbox()).filter(isHere);
      const ids = records.map(({ id }) => id);
      for (const { attempts, id } of records) {
        if (attempts > 0) setStatus(id, 'failed');
        else if (!marks.get()[id]) setStatus(id, 'pending');
      }
      for (const id of waiting.get()) if (!ids.includes(id)) setStatus(id);
      waiting.change(() => ids);
      return ids.length;
    },
    refetchInterval: () => (Object.keys(marks.get()).length > 0 ? LOOK_AGAIN_MS : false),
    gcTime: 0,
  });
  return {
    status: marks.value,
    markPending: (id: string) => setStatus(id, 'pending'),
    markSent: (id: string) => setStatus(id),
    markFailed: (id: string) => {
      setStatus(id, 'failed');
      const follow = (record?: OutboxRecord) => record && waiting.change((ids) => [...ids, id]);
      readOutboxRecord(id).then(follow, () => {}); // Then nobody sends it but the person.
    },
    /** It is never sent. */
    async discard(id: string) {
      setStatus(id);
      await deleteOutboxRecord(id);
    },
  };
}

const withStatus = (known: SendStatuses, id: string, status: SendStatus | undefined): SendStatuses =>
  status ? { ...known, [id]: status } : Object.fromEntries(Object.entries(known).filter(([other]) => other !== id));
