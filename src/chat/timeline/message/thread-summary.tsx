'use no memo';

import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { PersonAvatar } from './person-avatar.tsx';
import { ShortAge } from './row/short-age.tsx';

const REPLY_COUNT = {
  id: 'chatMessage.replyCount',
  defaultMessage: '{count} {count, plural, one {reply} other {replies}}',
};
const MAX_AVATARS = 4;

export interface ThreadSummaryProps {
  readonly count: number;
  /** Newest first. */
  readonly participants: readonly string[];
  /** Unix seconds. */
  readonly lastReplyAt?: number | undefined;
  readonly onClick: () => void;
}

/** A button under a message that opens its thread. */
export function ThreadSummary({ count, participants, lastReplyAt, onClick }: ThreadSummaryProps) {
  const { formatMessage } = useAppIntl();
  const others = participants.length - MAX_AVATARS;
  return (
    <button
      type="button"
      onClick={onClick}
      className="group/summary my-0.5 flex h-7 items-center gap-2 text-sm touch:h-8"
    >
      {participants.length > 0 && (
        <span aria-hidden className="flex *:ring-2 *:ring-(--ground) *:not-first:-ms-1.25">
          {participants.slice(0, MAX_AVATARS).map((pubkey) => (
            <PersonAvatar key={pubkey} pubkey={pubkey} className="size-5" />
          ))}
          {others > 0 && (
            <span className="num grid h-5 min-w-5 place-items-center rounded-full bg-muted px-1 text-2xs font-semibold">
              +{others}
            </span>
          )}
        </span>
      )}
      <span className="font-semibold underline-offset-3 group-hover/summary:underline">
        {formatMessage(REPLY_COUNT, { count })}
      </span>
      {lastReplyAt !== undefined && (
        <span className="text-muted-foreground">
          <ShortAge since={lastReplyAt} />
        </span>
      )}
    </button>
  );
}
