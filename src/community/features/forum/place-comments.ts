import { groupBy } from '#src/core/group-by.ts';
import { firstETagId } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

export interface PlacedComment {
  readonly comment: TimelineMessage;
  /** 0 for one that answers the post. */
  readonly depth: number;
  /** The comment that it answers. */
  readonly parent: TimelineMessage | undefined;
}

/**
 * The comments of a post as they are read: below each stand its answers, oldest first. Every comment has its place, also one
 * whose parent isn't shown, and those that answer each other in a circle.
 */
export function placeComments(postId: string, comments: readonly TimelineMessage[]): readonly PlacedComment[] {
  const byId = new Map(comments.map((comment) => [comment.id, comment]));
  const parentOf = (comment: TimelineMessage) => {
    const id = firstETagId(comment);
    return id && id !== postId && id !== comment.id ? byId.get(id) : undefined;
  };
  const answers = groupBy(comments, (comment) => parentOf(comment)?.id);
  const placed = new Map<string, PlacedComment>();
  // Others can write an answer to an answer a hundred thousand times, so nothing here calls itself.
  const placeBelow = (first: TimelineMessage) => {
    const waiting: PlacedComment[] = [{ comment: first, depth: 0, parent: undefined }];
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const { comment, depth } = next;
      if (placed.has(comment.id)) continue;
      placed.set(comment.id, next);
      for (const answer of (answers.get(comment.id) ?? []).toReversed()) {
        waiting.push({ comment: answer, depth: depth + 1, parent: comment });
      }
    }
  };
  for (const comment of [...(answers.get(undefined) ?? []), ...comments]) placeBelow(comment);
  return [...placed.values()];
}
