import { type UseQueryResult, useQueries } from '@tanstack/react-query';
import { isHex64, type RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useGroupAdmins } from '../data/use-group-admins.ts';
import { DELETE_GROUP_EVENT_KIND } from '../model/group-kinds.ts';
import { type FormerAuthors, formerIdsOf } from './edited-messages.ts';
import { foldGroupMessages, type GroupFold } from './fold-group-messages.ts';
import { formerAuthorsKey } from './message-keys.ts';

const TIMEOUT_MS = 8_000;
/**
 * Each edit deletes all older versions again. More deletions of one message than this are a flood that hides others.
 */
const MAX_DELETIONS = 50;

/** Like `foldGroupMessages`, but looks up the authors of old versions that aren't among the events. */
export function useGroupFold(
  relayUrl: RelayUrl,
  groupId: string,
  events: readonly TimelineMessage[],
  kinds: readonly number[],
): GroupFold {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const formerAuthors = useQueries({
    queries: unknownFormers(events, kinds).map((ids) => ({
      ...NO_RETRY_QUERY_OPTIONS,
      queryKey: formerAuthorsKey(relayUrl, groupId, ids),
      queryFn: ({ signal }: { readonly signal: AbortSignal }) =>
        findFormerAuthors({ nostr, eventStore, relayUrl, groupId, signal }, ids),
      staleTime: Number.POSITIVE_INFINITY,
    })),
    combine: joinAuthors,
  });
  const isAdmin = useGroupAdmins(relayUrl, groupId);
  return foldGroupMessages(events, kinds, { formerAuthors, isAdmin });
}

const joinAuthors = (answers: readonly UseQueryResult<FormerAuthors>[]): FormerAuthors =>
  Object.assign({}, ...answers.map(({ data }) => data));

/** One list of ids for each edited message. */
function unknownFormers(events: readonly TimelineMessage[], kinds: readonly number[]): string[][] {
  const edited = events.filter((event) => kinds.includes(event.kind) && formerIdsOf(event).length > 0);
  if (edited.length === 0) return [];
  const known = new Set(events.map(({ id }) => id));
  const unknown = edited.map((event) => formerIdsOf(event).filter((id) => isHex64(id) && !known.has(id)));
  return [...new Map(unknown.filter(({ length }) => length > 0).map((ids) => [ids.join(), ids])).values()];
}

interface Place {
  readonly nostr: RelayPool;
  readonly eventStore: Promise<EventStore>;
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  readonly signal: AbortSignal;
}

/** Rejects when the relay doesn't answer, because a deletion proves nothing while the message may still exist. */
async function findFormerAuthors(
  { eventStore, groupId, nostr, relayUrl, signal }: Place,
  ids: readonly string[],
): Promise<FormerAuthors> {
  const stored = await eventStore.then((store) => store.query([{ ids }], { relay: relayUrl, signal })).catch(() => []);
  const authors = Object.fromEntries(stored.map(({ id, pubkey }) => [id, pubkey]));
  const missing = ids.filter((id) => !authors[id]);
  if (missing.length === 0) return authors;
  const filters = [
    { ids: missing },
    { kinds: [DELETE_GROUP_EVENT_KIND], '#e': missing, '#h': [groupId] },
    ...missing.map((id) => ({ kinds: [DELETION_KIND], '#e': [id], limit: MAX_DELETIONS })),
  ];
  const found = await nostr.relay(relayUrl).queryStrict(filters, { signal, timeoutMs: TIMEOUT_MS });
  for (const id of missing) {
    const author = found.find((event) => event.id === id)?.pubkey ?? soleDeleter(found, id);
    if (author) authors[id] = author;
  }
  return authors;
}

/**
 * The author of a deleted message, if that user alone has deleted it. Undefined if others have too, or a moderator has.
 */
function soleDeleter(events: readonly TimelineMessage[], id: string): string | undefined {
  const deletions = events.filter(({ tags }) => tags.some(([name, value]) => name === 'e' && value === id));
  const [first] = deletions;
  const isProof = deletions.length < MAX_DELETIONS && deletions.every(({ kind }) => kind === DELETION_KIND);
  return isProof && deletions.every(({ pubkey }) => pubkey === first?.pubkey) ? first?.pubkey : undefined;
}
