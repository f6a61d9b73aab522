'use no memo';

import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { FailureLine } from './failure-line.tsx';
import { ReactionBar } from './reactions/reaction-bar.tsx';
import { hasZaps } from './zaps/has-zaps.ts';
import { ThreadSummary } from './thread-summary.tsx';
import type { ChatMessageProps } from './types.ts';

const ZapPill = lazyPart('page', async () => (await import('./zaps/zap-pill.tsx')).ZapPill);

export const hasFooter = ({ reactions, replyCount = 0, sendStatus, zaps }: ChatMessageProps): boolean =>
  !!reactions?.tallies.length || hasZaps(zaps) || replyCount > 0 || sendStatus === 'failed';

/** Reactions, zaps and replies to a message, and the notice that sending has failed. */
export function MessageFooter(props: ChatMessageProps) {
  const { event, canWrite = false, isEditing, reactions, replyCount = 0, threadParticipants = [], lastReplyAt } = props;
  const { sendStatus, onOpenThread, onRetry, onDiscard, zaps } = props;
  return (
    <>
      {!isEditing && (reactions || hasZaps(zaps)) && (
        <ReactionBar
          tallies={reactions?.tallies ?? []}
          canReact={canWrite}
          onReact={(choice) => reactions?.react(choice)}
          leading={
            hasZaps(zaps) && (
              <SeldomPart place={<span className="h-6.5 w-12 touch:h-8" />}>
                <ZapPill message={props} tally={zaps.tally} />
              </SeldomPart>
            )
          }
        />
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
