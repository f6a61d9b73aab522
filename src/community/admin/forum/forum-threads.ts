import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { forumTitle } from './forum-titles.ts';

/** A post and a summary of its replies. Times are in unix seconds. */
export interface ForumPost {
  readonly root: TimelineMessage;
  readonly title: string;
  readonly replyCount: number;
  readonly lastActivityAt: number;
  readonly lastActivityBy: string;
  /** Authors of replies, latest first. */
  readonly participants: readonly string[];
  readonly pinned: boolean;
}

export interface ForumOrder {
  readonly sort: 'active' | 'newest';
  readonly isPinned?: (id: string) => boolean;
}

interface ForumRules extends ForumOrder {
  /** Returns `undefined` for messages that aren't posts. */
  readonly titleOf?: (message: TimelineMessage) => string | undefined;
}

/** The posts of a forum, pinned ones first. `repliesOf` returns a post's replies, oldest first. */
export function buildForumThreads(
  posts: readonly TimelineMessage[],
  repliesOf: (id: string) => readonly TimelineMessage[],
  { isPinned = () => false, sort, titleOf = forumTitle }: ForumRules,
): ForumPost[] {
  const threads = posts.flatMap((root): ForumPost[] => {
    const title = titleOf(root);
    if (title === undefined) return [];
    const replies = repliesOf(root.id);
    const last = replies.reduce((latest, reply) => (reply.created_at > latest.created_at ? reply : latest), root);
    return [
      {
        root,
        title,
        replyCount: replies.length,
        lastActivityAt: last.created_at,
        lastActivityBy: last.pubkey,
        participants: threadParticipants(replies).participants,
        pinned: isPinned(root.id),
      },
    ];
  });
  const timeOf = ({ lastActivityAt, root }: ForumPost) => (sort === 'active' ? lastActivityAt : root.created_at);
  return threads.sort(
    (a, b) => Number(b.pinned) - Number(a.pinned) || timeOf(b) - timeOf(a) || (a.root.id < b.root.id ? -1 : 1),
  );
}

type Authored = Pick<TimelineMessage, 'pubkey' | 'created_at'>;

/** `replies` must be in chronological order. */
const threadParticipants = (
  replies: readonly Authored[],
): { readonly participants: string[]; readonly lastReplyAt: number | undefined } => ({
  participants: [...new Set(replies.toReversed().map(({ pubkey }) => pubkey))],
  lastReplyAt: replies.at(-1)?.created_at,
});
