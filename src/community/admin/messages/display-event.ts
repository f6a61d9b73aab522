import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { CHAT_MESSAGE_KIND } from '#src/community/protocol/kinds.ts';

const DIRECT_MESSAGE_KIND = 14;

/** A message with nothing but what is drawn. */
export const toDisplayEvent = ({
  content,
  created_at,
  id,
  kind,
  pubkey,
  renderKey,
  tags,
}: Omit<TimelineMessage, 'tags'> & { readonly tags?: TimelineMessage['tags'] }): TimelineMessage => ({
  id,
  pubkey,
  created_at,
  kind,
  content,
  tags: tags ?? [],
  ...(renderKey !== undefined && { renderKey }),
});

/** What the person wrote last, to edit it. */
export const lastOwnMessage = <Message extends TimelineMessage>(
  events: readonly Message[],
  me: string | undefined,
  isExcluded: (event: Message) => boolean = () => false,
): Message | undefined =>
  events.findLast(
    (event) =>
      event.pubkey === me && [CHAT_MESSAGE_KIND, DIRECT_MESSAGE_KIND].includes(event.kind) && !isExcluded(event),
  );
