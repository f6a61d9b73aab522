import { compareTexts } from '#src/core/compare-texts.ts';
import { COMMENT_KIND, CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { channelMessageKey } from '../shared-place.ts';
import { messageChannelId } from '../topics/topic-moves.ts';
import type { FoldedDialog } from './fold-dialogs.ts';

export interface DialogActivity {
  /** In no particular order. */
  readonly visibleMessages: readonly TimelineMessage[];
  readonly count: number;
  /** The number of threads among these messages. */
  readonly branches: number;
  /** Ordered by their latest message, newest first. */
  readonly participants: readonly string[];
  /** Unix seconds; 0 without messages. */
  readonly latest: number;
}

type DialogRoots = Pick<FoldedDialog, 'anchors' | 'messages'>;

/** The dialog's messages and all replies below them, as far as they are loaded. */
export const dialogActivity = (dialog: DialogRoots, messages: readonly TimelineMessage[]): DialogActivity =>
  activityAmong(messages)(dialog);

/** Like `dialogActivity`, but indexes the messages once for many dialogs. */
export function activityAmong(messages: readonly TimelineMessage[]): (dialog: DialogRoots) => DialogActivity {
  const known = new Map<string, TimelineMessage>();
  const answers = new Map<string, string[]>();
  const threads = new Map<string, string[]>();
  for (const message of messages) {
    const channelId = messageChannelId(message);
    if (!channelId || (message.kind !== CHAT_MESSAGE_KIND && message.kind !== COMMENT_KIND)) continue;
    known.set(channelMessageKey(channelId, message.id), message);
  }
  for (const [key, message] of known) {
    const channelId = messageChannelId(message)!;
    const parentId = message.kind === COMMENT_KIND ? tagValue(message.tags, 'e') : undefined;
    const rootId = commentRootEventId(message);
    if (parentId) appendTo(answers, channelMessageKey(channelId, parentId), key);
    if (rootId) appendTo(threads, channelMessageKey(channelId, rootId), key);
  }
  return (dialog) => activityOf(dialog, known, answers, threads);
}

function activityOf(
  { anchors, messages: refs }: DialogRoots,
  known: ReadonlyMap<string, TimelineMessage>,
  answers: ReadonlyMap<string, readonly string[]>,
  threads: ReadonlyMap<string, readonly string[]>,
): DialogActivity {
  const visited = new Set<string>();
  const open = [...refs, ...anchors].map(({ id, source }) => channelMessageKey(source, id));
  // Includes whole threads, as a reply's parent may have been deleted.
  open.push(...anchors.flatMap(({ id, source }) => threads.get(channelMessageKey(source, id)) ?? []));
  for (let key = open.pop(); key !== undefined; key = open.pop()) {
    if (visited.has(key)) continue;
    visited.add(key);
    open.push(...(answers.get(key) ?? []));
  }
  const visibleMessages = [...visited].flatMap((key) => known.get(key) ?? []);
  const latestOf = new Map<string, number>();
  for (const { created_at, pubkey } of visibleMessages) {
    latestOf.set(pubkey, Math.max(created_at, latestOf.get(pubkey) ?? 0));
  }
  const comments = visibleMessages.filter(({ kind }) => kind === COMMENT_KIND);
  return {
    visibleMessages,
    count: visibleMessages.length,
    branches: new Set(
      comments.map((comment) =>
        channelMessageKey(messageChannelId(comment)!, commentRootEventId(comment) ?? comment.id),
      ),
    ).size,
    participants: [...latestOf].toSorted(([, a], [, b]) => b - a).map(([pubkey]) => pubkey),
    latest: Math.max(0, ...latestOf.values()),
  };
}

/** In milliseconds. */
export function sentMsOf({ created_at, tags }: TimelineMessage): number {
  const ms = Number(tagValue(tags, 'ms'));
  return created_at * 1000 + (ms < 1000 ? ms : 0);
}

/** Oldest first. */
export const byTime = (a: TimelineMessage, b: TimelineMessage): number =>
  sentMsOf(a) - sentMsOf(b) || compareTexts(a.id, b.id);
