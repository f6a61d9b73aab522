// The messages that a message refers to, and the tags of a comment on a message (NIP-22).
import { isHex64 } from '#src/core/contracts/ids.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { type Tags, tagValue } from '#src/core/nostr/tags.ts';

export const firstETagId = ({ tags }: { readonly tags: Tags }): string | undefined => tagValue(tags, 'e') || undefined;

/** The message that this one replies to. Events embedded in the text have the same tags but aren't parents. */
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

/** Kinds that refer to their parent by a plain "e" tag (NIP-17). */
const PRIVATE_KINDS = [14, 15];

/**
 * The message that this one replies to: the one it quotes, or, for messages from other apps, the one its markers name
 * (NIP-10).
 */
export function replyParentIdOf(
  message: Parameters<typeof quotedEventIdOf>[0] & { readonly kind: number },
): string | undefined {
  const marked = (marker: string) => message.tags.find((tag) => tag[0] === 'e' && tag[3] === marker)?.[1];
  const parentId = quotedEventIdOf(message) ?? marked('reply') ?? marked('root');
  return parentId ?? (PRIVATE_KINDS.includes(message.kind) ? firstETagId(message) : undefined);
}

/** The author of the referenced message, according to the tags of the message that refers to it. */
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

/** A comment on a comment inherits the thread's root. */
export function commentTagsFor({ id, pubkey, kind, tags }: CommentedEvent): string[][] {
  const inherited = tags.filter(([name]) => name === 'K' || name === 'E' || name === 'P').map((tag) => [...tag]);
  const root = [
    ['K', String(kind)],
    ['E', id, '', pubkey],
    ['P', pubkey],
  ];
  return [...(inherited.length > 0 ? inherited : root), ['k', String(kind)], ['e', id, '', pubkey], ['p', pubkey]];
}
