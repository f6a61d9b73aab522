import { Check, ListChecks } from 'lucide-react';
import { useContext, useId, useState } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { QUOTE_SKIP } from '#src/chat/timeline/dom-attributes.ts';
import { formatPollEndsIn, isPollEnded } from '#src/chat/timeline/fold/events/poll-end.ts';
import { parsePollTags } from '#src/chat/timeline/fold/events/polls.ts';
import type { MessagePoll, PollOption, PollTally, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useTimeUntil } from '#src/chat/timeline/message/row/use-time-until.ts';

const MESSAGES = messageDescriptorMap({
  poll: { id: 'pollView.poll', defaultMessage: 'Poll' },
  pollMultiple: { id: 'pollView.pollMultiple', defaultMessage: 'Poll · multiple choice' },
  ended: { id: 'pollView.ended', defaultMessage: 'Ended' },
  ends: { id: 'pollView.ends', defaultMessage: 'Ends {when}' },
  votes: { id: 'pollView.votes', defaultMessage: '{count, plural, one {# vote} other {# votes}}' },
  vote: { id: 'pollView.vote', defaultMessage: 'Vote' },
  voteFailed: { id: 'pollView.voteFailed', defaultMessage: "Couldn't vote" },
});

const MINUTE_MS = 60_000;
/** Limits the size of excessively long polls. */
const MAX_OPTIONS = 50;
const MAX_LABEL_CHARS = 200;

export interface PollViewProps {
  readonly event: Pick<TimelineMessage, 'tags'>;
  readonly tally: PollTally;
  readonly canVote: boolean;
  readonly onVote: MessagePoll['vote'];
  /** The poll is inside a quote, which already has a border. */
  readonly isFramed?: boolean;
}

/** The options of a poll: either buttons to vote, or the results. */
export function PollView({ event, tally, canVote, onVote, isFramed = false }: PollViewProps) {
  const { formatMessage } = useAppIntl();
  const { endsAt, options, pollType } = parsePollTags(event);
  const isOpenAt = (timeMs: number) => !isPollEnded(endsAt, timeMs / 1000);
  const timeMs = useTimeUntil((time) => (endsAt !== undefined && isOpenAt(time) ? MINUTE_MS : undefined));
  const isOpen = isOpenAt(timeMs);
  const isMultiple = pollType === 'multiplechoice';
  const title = formatMessage(isMultiple ? MESSAGES.pollMultiple : MESSAGES.poll);
  const choices = { options: options.slice(0, MAX_OPTIONS), tally };
  return (
    <div
      role="group"
      {...{ [QUOTE_SKIP]: '' }}
      aria-label={title}
      className={cn(
        'my-1 grid grid-cols-1 gap-2 text-ui',
        !isFramed && 'max-w-96 rounded-lg border border-line bg-card p-3',
      )}
    >
      <div className="flex items-center gap-1.5 text-xs text-muted-foreground">
        <ListChecks aria-hidden className="size-3.5 stroke-2" />
        <span className="flex-1">{title}</span>
        {endsAt !== undefined &&
          (isOpen
            ? formatMessage(MESSAGES.ends, { when: formatPollEndsIn(endsAt, Math.floor(timeMs / 1000)) })
            : formatMessage(MESSAGES.ended))}
      </div>
      {canVote && isOpen && !tally.myVote?.size ? (
        <Ballot {...choices} isMultiple={isMultiple} onVote={onVote} />
      ) : (
        <Results {...choices} />
      )}
    </div>
  );
}

interface ChoicesProps {
  readonly options: readonly PollOption[];
  readonly tally: PollTally;
}

function Ballot({
  options,
  tally,
  isMultiple,
  onVote,
}: ChoicesProps & { readonly isMultiple: boolean; readonly onVote: PollViewProps['onVote'] }) {
  const { formatMessage } = useAppIntl();
  const { user } = useContext(CurrentUserContext);
  const group = useId();
  const [chosen, setChosen] = useState<readonly string[]>([]);
  const [isSending, setSending] = useState(false);
  const choose = (id: string) => {
    if (!isMultiple) setChosen([id]);
    else setChosen(chosen.includes(id) ? chosen.filter((other) => other !== id) : [...chosen, id]);
  };
  return (
    <>
      <div>
        {options.map(({ id, label }, index) => (
          <label
            key={index}
            className="-mx-1 flex min-h-8 items-center gap-2.5 rounded-md p-1 hover:bg-wash touch:min-h-11"
          >
            <input
              type={isMultiple ? 'checkbox' : 'radio'}
              name={group}
              checked={chosen.includes(id)}
              onChange={() => choose(id)}
              className="size-4 flex-none accent-primary"
            />
            <bdi className="min-w-0 wrap-anywhere">{label.slice(0, MAX_LABEL_CHARS)}</bdi>
          </label>
        ))}
      </div>
      <div ref={leaveFocusToMessage} className="flex items-center justify-between gap-2">
        <VoteCount tally={tally} />
        <Button
          size="small"
          variant="primary"
          disabled={chosen.length === 0 || !user}
          busy={isSending}
          onClick={() => {
            setSending(true);
            onVote(chosen)
              .catch((error: unknown) => toastFailure(formatMessage(MESSAGES.voteFailed), error))
              .finally(() => setSending(false));
          }}
        >
          {formatMessage(MESSAGES.vote)}
        </Button>
      </div>
    </>
  );
}

/** The results replace the button, so keyboard users continue from the message. */
const leaveFocusToMessage = (row: HTMLElement | null) => () => {
  if (row?.contains(document.activeElement)) row.closest('article')?.focus({ preventScroll: true });
};

function Results({ options, tally }: ChoicesProps) {
  const { counts, myVote, totalVoters } = tally;
  return (
    <>
      <ul className="grid grid-cols-1 gap-1">
        {options.map(({ id, label }, index) => {
          const percent = totalVoters > 0 ? Math.round(((counts.get(id) ?? 0) / totalVoters) * 100) : 0;
          const isMine = myVote?.has(id) === true;
          return (
            <li
              key={index}
              aria-current={isMine || undefined}
              className="relative flex min-h-8 items-center gap-2 overflow-clip rounded-md bg-wash px-2 py-1"
            >
              <span
                aria-hidden
                className={cn('absolute inset-y-0 start-0', isMine ? 'bg-primary/25' : 'bg-wash-3')}
                style={{ width: `${percent}%` }}
              />
              <bdi className="relative min-w-0 flex-1 wrap-anywhere">{label.slice(0, MAX_LABEL_CHARS)}</bdi>
              {isMine && <Check aria-hidden className="relative size-4 stroke-2" />}
              <span className="num relative">{percent}%</span>
            </li>
          );
        })}
      </ul>
      <VoteCount tally={tally} />
    </>
  );
}

function VoteCount({ tally: { totalVoters } }: Pick<ChoicesProps, 'tally'>) {
  const { formatMessage } = useAppIntl();
  return <span className="text-xs text-muted-foreground">{formatMessage(MESSAGES.votes, { count: totalVoters })}</span>;
}
