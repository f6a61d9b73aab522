import type { ReactNode } from 'react';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { isContinuation } from '../../list/window/continuation.ts';

/** An item between the replies that isn't a message, such as a change of the thread's topic. */
export interface ThreadInsert {
  /** Unix seconds. */
  readonly at: number;
  /** Must be unique among the inserts. */
  readonly key: string;
  readonly node: ReactNode;
}

export interface ThreadReplyRow {
  readonly reply: TimelineMessage;
  readonly continuation: boolean;
  /** The other reply that this one answers. */
  readonly replyParent: TimelineMessage | undefined;
  /** The message that this one may quote. */
  readonly quoteParent: TimelineMessage | undefined;
}

export type ThreadRow = ThreadReplyRow | { readonly insert: ThreadInsert };

export interface ThreadContent {
  readonly root: TimelineMessage;
  /** In display order. */
  readonly replies: readonly TimelineMessage[];
  readonly inserts?: readonly ThreadInsert[] | undefined;
  /** Whether replies can answer other replies. */
  readonly nestedReplies?: boolean | undefined;
}

/** The rows below a thread's root message. An insert is placed before the first newer reply. */
export function planThreadRows({ root, replies, inserts = [], nestedReplies }: ThreadContent): ThreadRow[] {
  const places = new Map(replies.map(({ id }, place) => [id, place]));
  const waiting = inserts.toSorted((a, b) => a.at - b.at);
  const rows: ThreadRow[] = [];
  let above: TimelineMessage | undefined;
  for (const reply of replies) {
    while (waiting[0] && waiting[0].at < reply.created_at) {
      rows.push({ insert: waiting.shift()! });
      above = undefined;
    }
    const answered = nestedReplies ? reply.tags.flatMap(([name, id]) => (name === 'e' && id ? [id] : [])) : [];
    const replyParent = replies[Math.min(...answered.map((id) => places.get(id) ?? Infinity))];
    rows.push({
      reply,
      continuation: !replyParent && isContinuation(above && written(above), written(reply)),
      replyParent,
      quoteParent: replyParent ?? (answered.includes(root.id) ? root : undefined),
    });
    above = reply;
  }
  return [...rows, ...waiting.map((insert) => ({ insert }))];
}

const written = ({ pubkey, created_at }: TimelineMessage) => ({ pubkey, time: created_at });
