'use no memo';

import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { formatTimeLeft } from '#src/chat/timeline/fold/disappearing/duration-texts.ts';
import { CLOCK_SHAPES, clockDelayMs, partsLeft, textDelayMs } from './time-left.ts';
import { useTimeUntil } from './use-time-until.ts';

const MESSAGES = messageDescriptorMap({
  disappearsIn: { id: 'messageRow.disappearsIn', defaultMessage: 'Disappears in {time}' },
  left: { id: 'messageRow.disappearingLeft', defaultMessage: 'Disappearing message, {time} left' },
});

const LAST_HOUR_SECS = 3_600;

interface DisappearsInProps {
  /** Unix seconds, as is `expiresAt`. */
  readonly createdAt: number;
  readonly expiresAt: number;
}

/** A clock beside the time of a disappearing message. During the last hour it also shows the time left. */
export function DisappearsInBadge({ createdAt, expiresAt }: DisappearsInProps) {
  const { formatMessage } = useAppIntl();
  const nowSecs = Math.floor(useTimeUntil((timeMs) => textDelayMs(expiresAt, timeMs)) / 1000);
  const time = formatTimeLeft(expiresAt, nowSecs);
  return (
    <span
      role="img"
      aria-label={formatMessage(MESSAGES.left, { time })}
      data-tip={formatMessage(MESSAGES.disappearsIn, { time })}
      className="num inline-flex flex-none items-center gap-1 self-center text-xs text-muted-foreground"
    >
      <DisappearsInClock createdAt={createdAt} expiresAt={expiresAt} />
      {expiresAt - nowSecs <= LAST_HOUR_SECS && time}
    </span>
  );
}

function DisappearsInClock({ createdAt, expiresAt }: DisappearsInProps) {
  const timeMs = useTimeUntil((now) => clockDelayMs(createdAt, expiresAt, now));
  const shape = CLOCK_SHAPES[partsLeft(createdAt, expiresAt, timeMs)];
  if (!shape) return null;
  const { ring, dots, hand } = shape;
  return (
    <svg
      aria-hidden
      viewBox="0 0 12 12"
      className="size-3 flex-none overflow-visible"
      fill="none"
      stroke="currentColor"
      strokeLinecap="round"
    >
      {ring && <path d={ring} />}
      <g fill="currentColor" stroke="none">
        {dots.map(({ x, y }) => (
          <circle key={`${x} ${y}`} cx={x} cy={y} r={0.5} />
        ))}
        <circle cx={6} cy={6} r={0.8} />
      </g>
      <path d={`M6 6L${hand.x} ${hand.y}`} />
    </svg>
  );
}
