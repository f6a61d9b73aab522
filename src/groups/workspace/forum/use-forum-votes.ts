import { useContext, useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { VELK_FORUM_VOTE_KIND } from '#src/core/nostr/velk-kinds.ts';
import { OneAtATime } from '#src/core/one-at-a-time.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useSteady } from '#src/chat/conversation/use-steady.ts';
import { lastTargetId } from '#src/chat/timeline/fold/thread-tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useWriteInRoom } from '../../messages/edit-messages.ts';
import type { VelkMessages } from '../../messages/types.ts';
import { tallyVelkVotes } from '../../model/velk-channels.ts';

const VOTE_FAILED = messageDescriptor({ id: 'velkChat.voteFailed', defaultMessage: 'Vote failed' });
const TIMEOUT_MS = 8_000;

export type VoteValue = '+' | '-';

export interface PostVotes {
  /** Upvotes minus downvotes. */
  readonly score: number;
  readonly ownVote: VoteValue | undefined;
}

/** The votes on posts of a forum, and a function to vote. */
export function useForumVotes(
  relayUrl: RelayUrl,
  channelId: string,
  { deletedIds, raw }: Pick<VelkMessages, 'deletedIds' | 'raw'>,
) {
  const { formatMessage } = useAppIntl();
  const { nostr } = useNostr();
  const me = useContext(CurrentUserContext).user?.pubkey;
  const write = useWriteInRoom(relayUrl, channelId);
  const [tasks] = useState(() => new OneAtATime());
  const standing = raw.filter(({ id, kind }) => kind === VELK_FORUM_VOTE_KIND && !deletedIds.has(id));
  const tallies = tallyVelkVotes(standing, me);

  const isOwnOn = (postId: string) => (vote: TimelineMessage) =>
    vote.pubkey === me && lastTargetId(vote.tags) === postId;
  const cast = ({ id, pubkey }: TimelineMessage, value: VoteValue) => {
    const tags = [
      ['h', channelId],
      ['e', id],
      ['p', pubkey],
    ];
    // The newest vote counts, so this one must be dated after the previous one, even within the same second.
    const newestSecs = Math.max(0, ...standing.filter(isOwnOn(id)).map(({ created_at }) => created_at));
    const created_at = Math.max(nowSeconds(), newestSecs + 1);
    return write({ kind: VELK_FORUM_VOTE_KIND, content: value, tags, created_at });
  };
  /** Deletes all votes that the reader has ever given to the post, because otherwise an older one would count again. */
  const takeBack = async ({ id: postId }: TimelineMessage) => {
    const filter = { kinds: [VELK_FORUM_VOTE_KIND], authors: me ? [me] : [], '#e': [postId] };
    const found = await nostr.relay(relayUrl).query([filter], { timeoutMs: TIMEOUT_MS });
    const ids = new Set([...standing, ...found].filter(isOwnOn(postId)).map(({ id }) => id));
    const tags = [...[...ids].map((id) => ['e', id]), ['k', String(VELK_FORUM_VOTE_KIND)], ['h', channelId]];
    return write({ kind: DELETION_KIND, tags });
  };
  /** Pressing the same button again removes the vote. */
  const vote = async (post: TimelineMessage, value: VoteValue) => {
    try {
      await (tallies.get(post.id)?.mine?.value === value ? takeBack(post) : cast(post, value));
    } catch (error) {
      toastFailure(formatMessage(VOTE_FAILED), error);
    }
  };
  return {
    votesFor(postId: string): PostVotes {
      const { down = 0, mine, up = 0 } = tallies.get(postId) ?? {};
      return { score: up - down, ownVote: mine?.value };
    },
    vote: useSteady((post: TimelineMessage, value: VoteValue): void => {
      void tasks.run(post.id, () => vote(post, value));
    }),
  };
}
