import { ArrowBigDown, ArrowBigUp } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import type { PostVotes, VoteValue } from './use-forum-votes.ts';

const MESSAGES = messageDescriptorMap({
  upvote: { id: 'velkChat.upvote', defaultMessage: 'Upvote' },
  downvote: { id: 'velkChat.downvote', defaultMessage: 'Downvote' },
});

export interface VoteButtonsProps extends PostVotes {
  /** Undefined if the reader can't vote. */
  readonly onVote: ((value: VoteValue) => void) | undefined;
}

/** The score of a post between the buttons to vote. */
export function VoteButtons({ onVote, ownVote, score }: VoteButtonsProps) {
  const { formatMessage } = useAppIntl();
  const button = (value: VoteValue) => {
    const isOn = ownVote === value;
    const Icon = value === '+' ? ArrowBigUp : ArrowBigDown;
    return (
      <IconButton
        label={formatMessage(value === '+' ? MESSAGES.upvote : MESSAGES.downvote)}
        aria-pressed={isOn}
        disabled={!onVote}
        onClick={() => onVote?.(value)}
        className="touch:size-10"
      >
        <Icon aria-hidden className={cn(isOn && 'fill-current')} />
      </IconButton>
    );
  };
  return (
    <div className="flex w-9 flex-none flex-col items-center touch:w-10">
      {button('+')}
      <span
        className={cn(
          'num text-sm font-semibold',
          ownVote === '+' && 'text-success',
          ownVote === '-' && 'text-destructive',
        )}
      >
        {score}
      </span>
      {button('-')}
    </div>
  );
}
