import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { groupRoomKey } from '#src/core/names/room-keys.ts';
import { CHAT_MESSAGE_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { VELK_MESSAGE_KIND } from '#src/core/nostr/velk-kinds.ts';
import {
  imetaMimeOf,
  isThreadReply,
  type NotifyCandidate,
  notifyBody,
  textBesideFiles,
} from '#src/core/wire/notify-candidates.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { isEdited } from '../messages/edited-messages.ts';
import { namesPerson } from '../model/names-person.ts';
import { threadAround } from '../model/thread-around.ts';

const NOTIFYING_KINDS = new Set<number>([CHAT_MESSAGE_KIND, POLL_KIND, VELK_MESSAGE_KIND]);

export const mayNotify = ({ kind, tags }: Pick<NostrEvent, 'kind' | 'tags'>): boolean =>
  NOTIFYING_KINDS.has(kind) && Boolean(tagValue(tags, 'h'));

/** A message in a group of this relay as a notification candidate. Undefined for the user's own messages. */
export function groupCandidate(event: NostrEvent, relayUrl: RelayUrl, self: Pubkey): NotifyCandidate | undefined {
  const { content, created_at: createdAt, id: eventId, kind, pubkey: author, tags } = event;
  const groupId = tagValue(tags, 'h');
  if (!groupId || author === self) return undefined;
  const text = textBesideFiles(content, tags);
  const isReply = tags.some(([name]) => name === 'q' || name === 'e' || name === 'E');
  const threadRoot = threadAround(event);
  return {
    plane: 'nip29',
    author,
    createdAt,
    kind,
    eventId,
    relayUrl,
    groupId,
    roomKey: groupRoomKey(relayUrl, groupId),
    readKey: '',
    path: buildRoutePath({ kind: 'nip29', relayUrl, groupId, threadRoot, messageId: eventId }),
    mention: namesPerson(event, self),
    content: text,
    body: notifyBody(text),
    imetaMime: imetaMimeOf(tags),
    threadReply: isThreadReply(kind, tags),
    threadRoot,
    ...(isReply && { reply: true }),
    // An edit doesn't notify again.
    ...(isEdited(event) && { edited: true }),
  };
}
