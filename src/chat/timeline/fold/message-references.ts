// Which messages a message refers to, and the tags of one that comments on it (NIP-22).
import { isHex64 } from '#src/core/contracts/ids.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { type Tags, tagValue } from './tags.ts';

export const firstETagId = ({ tags }: { readonly tags: Tags }): string | undefined => tagValue(tags, 'e') || undefined;

/** The message that this one answers. An event that the text itself embeds is tagged alike, but it is no parent. */
export function quotedEventIdOf({
  tags,
  content,
}: {
  readonly tags: Tags;
  readonly content: string;
}): string | undefined {
  const quoted = tags.flatMap(([name, id]) => (name === 'q' && isHex64(id) ? [id] : []));
  if (quoted.length === 0) return undefined;
  const embedded = new Set<string>();
  for (const [code] of content.matchAll(/\b(?:note1|nevent1)[02-9ac-hj-np-z]+/g)) {
    const entity = parseNostrId(code);
    if (entity?.kind === 'event') embedded.add(entity.eventId);
  }
  return quoted.find((id) => !embedded.has(id));
}

/** Of messages that name what they answer by a plain "e" tag (NIP-17). */
const PRIVATE_KINDS = [14, 15];

/** The message that this one answers: what it quotes, or for messages from elsewhere what their markers say (NIP-10). */
export function replyParentIdOf(
  message: Parameters<typeof quotedEventIdOf>[0] & { readonly kind: number },
): string | undefined {
  const marked = (marker: string) => message.tags.find((tag) => tag[0] === 'e' && tag[3] === marker)?.[1];
  const parentId = quotedEventIdOf(message) ?? marked('reply') ?? marked('root');
  return parentId ?? (PRIVATE_KINDS.includes(message.kind) ? firstETagId(message) : undefined);
}

/** Who has written the message with this id, as the one that names it says. */
export const referredAuthorOf = ({ tags }: { readonly tags: Tags }, id: string): string | undefined =>
  tags.find((tag) => tag[1] === id)?.find((value, at) => at > 2 && isHex64(value));

export const commentRootEventId = ({
  kind,
  tags,
}: {
  readonly kind: number;
  readonly tags: Tags;
}): string | undefined => (kind === COMMENT_KIND ? tagValue(tags, 'E') || undefined : undefined);

interface CommentedEvent {
  readonly id: string;
  readonly pubkey: string;
  readonly kind: number;
  readonly tags: Tags;
}

/** A comment on a comment keeps the thread's root. */
export function commentTagsFor({ id, pubkey, kind, tags }: CommentedEvent): string[][] {
  const inherited = tags.filter(([name]) => name === 'K' || name === 'E' || name === 'P').map((tag) => [...tag]);
  const root = [
    ['K', String(kind)],
    ['E', id, '', pubkey],
    ['P', pubkey],
  ];
  return [...(inherited.length > 0 ? inherited : root), ['k', String(kind)], ['e', id, '', pubkey], ['p', pubkey]];
}
