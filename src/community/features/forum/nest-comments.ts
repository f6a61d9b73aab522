import { groupBy } from '#src/core/group-by.ts';
import { firstETagId } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

export interface NestedComment {
  readonly comment: TimelineMessage;
  /** 0 for a reply to the post itself. */
  readonly depth: number;
  /** The comment to which this one replies. */
  readonly parent: TimelineMessage | undefined;
}

/**
 * Orders a post's comments for reading: replies follow their comment, oldest first. Includes every comment, also if its
 * parent is missing or comments reply to each other in a circle.
 */
export function nestComments(postId: string, comments: readonly TimelineMessage[]): readonly NestedComment[] {
  const byId = new Map(comments.map((comment) => [comment.id, comment]));
  const parentOf = (comment: TimelineMessage) => {
    const id = firstETagId(comment);
    return id && id !== postId && id !== comment.id ? byId.get(id) : undefined;
  };
  const answers = groupBy(comments, (comment) => parentOf(comment)?.id);
  const nested = new Map<string, NestedComment>();
  // Not recursive, as somebody could nest a hundred thousand replies.
  const nestBelow = (first: TimelineMessage) => {
    const waiting: NestedComment[] = [{ comment: first, depth: 0, parent: undefined }];
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const { comment, depth } = next;
      if (nested.has(comment.id)) continue;
      nested.set(comment.id, next);
      for (const answer of (answers.get(comment.id) ?? []).toReversed()) {
        waiting.push({ comment: answer, depth: depth + 1, parent: comment });
      }
    }
  };
  for (const comment of [...(answers.get(undefined) ?? []), ...comments]) nestBelow(comment);
  return [...nested.values()];
}
