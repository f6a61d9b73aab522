// Shows messages outside the channel in which they were written.
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';

/** Messages from one other channel. */
export interface Arrivals {
  readonly transport: TimelineTransport;
  /** In the order of that channel. */
  readonly messages: readonly TimelineMessage[];
  /** The replies in their threads. */
  readonly replies: readonly TimelineMessage[];
}

/** Actions on a message are carried out in the channel in which it was written. */
export function transportToSources(base: TimelineTransport, arrivals: readonly Arrivals[]): TimelineTransport {
  const homes = new Map(
    arrivals.flatMap(({ messages, replies, transport }) =>
      [...messages, ...replies].map(({ id }) => [id, transport] as const),
    ),
  );
  const home = (id: string) => homes.get(id) ?? base;
  return {
    ...base,
    sendStatusFor: (id) => home(id).sendStatusFor?.(id),
    retry: (message) => home(message.id).retry?.(message),
    discard: (id) => home(id).discard?.(id),
    deleteMessage: (message) => home(message.id).deleteMessage?.(message),
    editMessage: async (message, text) => home(message.id).editMessage?.(message, text),
    replyCountFor: (id) => home(id).replyCountFor?.(id) ?? 0,
    reactionsFor: (id) => home(id).reactionsFor?.(id),
    zapsFor: (id) => home(id).zapsFor?.(id),
    onchainClaims: [base, ...arrivals.map(({ transport }) => transport)].flatMap((each) => each.onchainClaims ?? []),
    pollFor: (id) => home(id).pollFor?.(id),
    calendarFor: (id) => home(id).calendarFor?.(id),
    sendZap: async (message, payment) => home(message.id).sendZap?.(message, payment),
    sendOnchainZap: async (message, payment) => home(message.id).sendOnchainZap?.(message, payment),
    mayCommentZap: (id) => home(id).mayCommentZap?.(id) ?? true,
    threadRepliesFor: (id) => home(id).threadRepliesFor?.(id) ?? [],
    sendThreadReply: async (root, text, tags) => home(root.id).sendThreadReply?.(root, text, tags),
  };
}
