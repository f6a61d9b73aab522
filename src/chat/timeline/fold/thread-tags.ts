// The thread to which a message of a relay group or workspace channel belongs: marked "e" tags (NIP-10), or the "E" tag
// of a comment (NIP-22).
import { CHAT_MESSAGE_KIND, COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import type { Tags } from '#src/core/nostr/tags.ts';

interface ThreadedEvent {
  readonly id: string;
  readonly kind: number;
  readonly tags: Tags;
}

interface Nip10Reply {
  readonly parentId?: string;
  readonly rootId?: string;
}

interface SentFromThread {
  readonly rootId: string;
  readonly excerpt?: string;
}

/** Marks a channel message that was written in a thread's panel. */
const SENT_FROM_THREAD_TAG = 'velk:sent-from-thread';

/** An event id in upper or lower case: groups and workspaces use both. */
export const isLooseHex64 = (text: string | undefined): text is string =>
  text !== undefined && /^[0-9a-f]{64}$/i.test(text);

/** Only a tag marked "reply" makes a message a reply; a message that only names a root is a top-level one. */
export function parseNip10Reply(tags: Tags): Nip10Reply {
  const references = tags.filter(([name, id]) => name === 'e' && id !== undefined);
  const parentId = references.findLast((tag) => tag[3] === 'reply')?.[1];
  if (parentId === undefined) return {};
  return { parentId, rootId: references.find((tag) => tag[3] === 'root')?.[1] ?? parentId };
}

/** The root of the thread that opens from this message. */
export const threadRootOrSelf = ({ id, tags }: Pick<ThreadedEvent, 'id' | 'tags'>): string =>
  parseNip10Reply(tags).rootId || id;

export function threadRootIdOf({ kind, tags }: Omit<ThreadedEvent, 'id'>): string | undefined {
  if (kind === COMMENT_KIND) return tags.find(([name, id]) => name === 'E' && id)?.[1];
  return (kind === CHAT_MESSAGE_KIND && parseNip10Reply(tags).rootId) || undefined;
}

/** A thread reply that is also shown in the channel. */
export const isBroadcastReply = (tags: Tags): boolean =>
  tags.some((tag) => tag.length === 2 && tag[0] === 'broadcast' && tag[1] === '1');

export const isThreadOnlyMessage = (event: Omit<ThreadedEvent, 'id'>): boolean =>
  event.kind === COMMENT_KIND || (threadRootIdOf(event) !== undefined && !isBroadcastReply(event.tags));

export function parseSentFromThread(tags: Tags): SentFromThread | undefined {
  const [, rootId, excerpt] =
    tags.find((tag) => tag[0] === SENT_FROM_THREAD_TAG && (tag.length === 2 || tag.length === 3)) ?? [];
  return isLooseHex64(rootId) ? { rootId, excerpt: excerpt?.trim() || undefined } : undefined;
}

export function velkThreadReplyTags(
  parent: Pick<ThreadedEvent, 'id' | 'tags'> & { readonly pubkey: string },
  channelId: string,
): string[][] {
  const rootId = threadRootOrSelf(parent);
  return [
    ['p', parent.pubkey],
    ['h', channelId],
    ...(parent.id === rootId ? [] : [['e', rootId, '', 'root']]),
    ['e', parent.id, '', 'reply'],
  ];
}

export function groupThreadReplyTags(
  parent: ThreadedEvent & { readonly pubkey: string },
  groupId: string,
  relayUrl: string,
): string[][] {
  const rootId = threadRootIdOf(parent) ?? parent.id;
  return [
    ['h', groupId],
    ...(rootId === parent.id ? [] : [['e', rootId, '', 'root']]),
    ['e', parent.id, '', 'reply'],
    ['q', parent.id, relayUrl, parent.pubkey],
    ['p', parent.pubkey],
  ];
}

/** The last "e" tag with a valid id: the target of an edit or a vote. */
export const lastTargetId = (tags: Tags): string | undefined =>
  tags.findLast(([name, id]) => name === 'e' && isLooseHex64(id))?.[1];
