'use no memo';

import { FailureLine } from './failure-line.tsx';
import { ReactionBar } from './reactions/reaction-bar.tsx';
import { ThreadSummary } from './thread-summary.tsx';
import type { ChatMessageProps } from './types.ts';

export const hasFooter = ({ reactions, replyCount = 0, sendStatus }: ChatMessageProps): boolean =>
  !!reactions?.tallies.length || replyCount > 0 || sendStatus === 'failed';

/** What others did with a message, and what went wrong with it. */
export function MessageFooter(props: ChatMessageProps) {
  const { event, canWrite = false, isEditing, reactions, replyCount = 0, threadParticipants = [], lastReplyAt } = props;
  const { sendStatus, onOpenThread, onRetry, onDiscard } = props;
  return (
    <>
      {!isEditing && reactions && (
        <ReactionBar tallies={reactions.tallies} canReact={canWrite} onReact={(choice) => reactions.react(choice)} />
      )}
      {!isEditing && replyCount > 0 && onOpenThread && (
        <ThreadSummary
          count={replyCount}
          participants={threadParticipants}
          lastReplyAt={lastReplyAt}
          onClick={() => onOpenThread(event)}
        />
      )}
      {sendStatus === 'failed' && (
        <FailureLine onRetry={onRetry && (() => onRetry(event))} onDiscard={onDiscard && (() => onDiscard(event.id))} />
      )}
    </>
  );
}
