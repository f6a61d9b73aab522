// Collects a message's hashtags: from its text, from tags added to it, and from the dialogs that include it.
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { extractHashtags } from '#src/chat/render/text/hashtags.ts';
import { maskCodeSpans } from '#src/chat/render/text/markdown/inline-code.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { channelMessageKey } from '../shared-place.ts';
import { messageChannelId } from '../topics/topic-moves.ts';
import { normalizeDialogTags } from './dialog-entries.ts';
import { type FoldedDialogs, messageTagsKey } from './fold-dialogs.ts';

const MAX_CHAIN = 1_000;
const NO_TAGS: readonly string[] = [];

/** Hashtags added by the message's author or by staff, beyond those in the text. */
export const directTagsOf = (message: TimelineMessage, { messageTags }: Pick<FoldedDialogs, 'messageTags'>) =>
  messageTags.get(messageTagsKey(messageChannelId(message) ?? '', message.id, message.pubkey)) ?? NO_TAGS;

export type TagsOfMessage = (message: TimelineMessage) => readonly string[];

/** `context`: loaded messages in which a reply's parents are looked up. */
export function messageTagger(known: FoldedDialogs, context: readonly TimelineMessage[]): TagsOfMessage {
  const byId = new Map(context.map((message) => [keyOf(message, message.id), message]));
  const dialogTags = new Map<string, string[]>();
  const anchorTags = new Map<string, string[]>();
  for (const { anchors, messages, tags } of known.dialogs) {
    for (const { id, source } of [...messages, ...anchors]) {
      for (const tag of tags) appendTo(dialogTags, channelMessageKey(source, id), tag);
    }
    for (const { id, source } of anchors) {
      for (const tag of tags) appendTo(anchorTags, channelMessageKey(source, id), tag);
    }
  }

  const chainOf = (message: TimelineMessage): Set<string> => {
    const chain = new Set<string>();
    let key = keyOf(message, message.id);
    for (let at: TimelineMessage | undefined = message; at && !chain.has(key) && chain.size < MAX_CHAIN;) {
      chain.add(key);
      const parentId = at.kind === COMMENT_KIND ? tagValue(at.tags, 'e') : undefined;
      if (!parentId) return chain;
      key = keyOf(message, parentId);
      at = byId.get(key);
      if (!at) chain.add(key);
    }
    return chain;
  };

  return (message) => {
    const rootId = commentRootEventId(message);
    return normalizeDialogTags([
      ...message.tags.flatMap(([name, value = '']) => (name === 't' ? value : [])),
      ...extractHashtags(maskCodeSpans(message.content)),
      ...directTagsOf(message, known),
      ...[...chainOf(message)].flatMap((key) => dialogTags.get(key) ?? []),
      ...((rootId && anchorTags.get(keyOf(message, rootId))) || []),
    ]);
  };
}

/** A reply is in the same channel as its parent. */
const keyOf = (message: TimelineMessage, id: string): string => channelMessageKey(messageChannelId(message) ?? '', id);
