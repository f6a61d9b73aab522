// Finds conversations that are active now, and those that have been revived.
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { commentRootEventId, replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { channelMessageKey } from '../shared-place.ts';
import { channelMessageKeyOf, messageChannelId } from '../topics/topic-moves.ts';
import { byTime, type DialogActivity } from './dialog-activity.ts';
import type { FoldedDialog } from './fold-dialogs.ts';

/** Messages that reply to each other. */
export interface ReplyChain {
  readonly id: string;
  readonly messages: readonly TimelineMessage[];
}

export interface ActiveDialog {
  readonly dialog: FoldedDialog;
  readonly activity: DialogActivity;
}

export type Discussion = { readonly id: string; readonly messages: readonly TimelineMessage[] } & (
  | { readonly kind: 'conversation'; readonly conversation: ReplyChain }
  | ({ readonly kind: 'dialog' } & ActiveDialog)
);

const SILENCE_SECS = 21_600;
const FRESH_SECS = 1_800;

/** Discussions between two times in Unix seconds, latest first. `replies` are those that were revived in this time. */
export function discussionsInWindow(
  conversations: readonly ReplyChain[],
  dialogs: readonly ActiveDialog[],
  from: number,
  to: number,
): { readonly discussions: readonly Discussion[]; readonly replies: readonly Discussion[] } {
  const latestOf = ({ messages }: Pick<Discussion, 'messages'>) =>
    Math.max(-Infinity, ...messages.map(({ created_at }) => created_at).filter((secs) => secs >= from && secs <= to));
  const covered = new Set(dialogs.flatMap(({ activity }) => activity.visibleMessages.map(channelMessageKeyOf)));
  const all: Discussion[] = [
    ...conversations
      .filter(
        ({ messages }) => messages.length > 1 && !messages.some((message) => covered.has(channelMessageKeyOf(message))),
      )
      .map((conversation) => ({ kind: 'conversation' as const, conversation, ...conversation })),
    ...dialogs.map((active) => ({
      kind: 'dialog' as const,
      id: active.dialog.id,
      messages: active.activity.visibleMessages,
      ...active,
    })),
  ];
  const discussions = [...new Map(all.map((one) => [`${one.kind}:${one.id}`, one])).values()]
    .filter((one) => latestOf(one) > -Infinity)
    .sort((a, b) => latestOf(b) - latestOf(a) || (a.id < b.id ? -1 : 1));
  return { discussions, replies: discussions.filter(({ messages }) => revivedMessage(messages, from, to)) };
}

/** The last message since `start` that was written after hours of silence. */
export const revivedMessage = (
  messages: readonly TimelineMessage[],
  start: number,
  until = Infinity,
): TimelineMessage | undefined =>
  messages
    .filter(({ created_at }) => created_at <= until)
    .sort(byTime)
    .findLast(({ created_at }, index, all) => {
      const before = all[index - 1];
      return before !== undefined && created_at >= start && created_at - before.created_at >= SILENCE_SECS;
    });

/** The newest reply between two other members, if it was written recently. */
export function freshReplyOf(
  messages: readonly TimelineMessage[],
  now: number,
  self: string | undefined,
): TimelineMessage | undefined {
  const known = new Map(messages.map((message) => [channelMessageKeyOf(message), message]));
  const isFresh = (message: TimelineMessage) => {
    const { created_at, kind, pubkey, tags } = message;
    if (pubkey === self || created_at > now || created_at < now - FRESH_SECS) return false;
    const parentId =
      kind === COMMENT_KIND ? tagValue(tags, 'e') || commentRootEventId(message) : replyParentIdOf(message);
    const parent = parentId && known.get(channelMessageKey(messageChannelId(message) ?? '', parentId));
    return Boolean(parent && parent.created_at <= created_at && parent.pubkey !== pubkey);
  };
  return messages.filter(isFresh).sort((a, b) => b.created_at - a.created_at || (a.id < b.id ? -1 : 1))[0];
}
