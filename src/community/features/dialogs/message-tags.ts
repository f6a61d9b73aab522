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
import { MAX_DIALOG_TAGS, normalizeDialogTags } from './dialog-entries.ts';
import { type FoldedDialogs, messageTagsKey } from './fold-dialogs.ts';

const MAX_CHAIN = 1_000;
const NO_TAGS: readonly string[] = [];

/** Hashtags added by the message's author or by staff, beyond those in the text. */
export const directTagsOf = (message: TimelineMessage, { messageTags }: Pick<FoldedDialogs, 'messageTags'>) =>
  messageTags.get(messageTagsKey(messageChannelId(message) ?? '', message)) ?? NO_TAGS;

export type TagsOfMessage = (message: TimelineMessage) => readonly string[];

/** `context`: loaded messages in which a reply's parents are looked up. */
export function messageTagger(known: FoldedDialogs, context: readonly TimelineMessage[]): TagsOfMessage {
  const byId = new Map(context.map((message) => [keyOf(message, message.id), message]));
  // Anybody can add a message to any number of dialogs, so their tags are only collected for messages that are asked for.
  const dialogTags = new Map<string, (readonly string[])[]>();
  const anchorTags = new Map<string, (readonly string[])[]>();
  for (const { anchors, messages, tags } of known.dialogs) {
    const normal = normalizeDialogTags(tags);
    if (normal.length === 0) continue;
    for (const { id, source } of [...messages, ...anchors]) {
      appendTo(dialogTags, channelMessageKey(source, id), normal);
    }
    for (const { id, source } of anchors) appendTo(anchorTags, channelMessageKey(source, id), normal);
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

  const collect = (message: TimelineMessage): readonly string[] => {
    const tags = new Set(
      normalizeDialogTags([
        ...message.tags.flatMap(([name, value = '']) => (name === 't' ? value : [])),
        ...extractHashtags(maskCodeSpans(message.content)),
        ...directTagsOf(message, known),
      ]),
    );
    const rootId = commentRootEventId(message);
    const inherited = [
      ...Array.from(chainOf(message), (key) => dialogTags.get(key) ?? []),
      (rootId && anchorTags.get(keyOf(message, rootId))) || [],
    ];
    for (const ofDialog of inherited.flat()) {
      for (const tag of ofDialog) {
        if (tags.size >= MAX_DIALOG_TAGS) return [...tags];
        tags.add(tag);
      }
    }
    return [...tags];
  };
  const knownTags = new Map<TimelineMessage, readonly string[]>();
  return (message) => {
    const tags = knownTags.get(message) ?? collect(message);
    knownTags.set(message, tags);
    return tags;
  };
}

/** A reply is in the same channel as its parent. */
const keyOf = (message: TimelineMessage, id: string): string => channelMessageKey(messageChannelId(message) ?? '', id);
