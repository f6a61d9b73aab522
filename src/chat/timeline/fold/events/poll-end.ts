import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

const HOUR = 3_600;
const DAY = 24 * HOUR;

const ENDS_IN = messageDescriptorMap({
  minutes: { id: 'polls.endsInMinutes', defaultMessage: 'in {count}m' },
  hours: { id: 'polls.endsInHours', defaultMessage: 'in {count}h' },
  days: { id: 'polls.endsInDays', defaultMessage: 'in {count}d' },
});

export const isPollEnded = (endsAt: number | undefined, nowSecs: number): boolean =>
  endsAt !== undefined && endsAt < nowSecs;

export function formatPollEndsIn(endsAt: number, nowSecs: number): string {
  const left = endsAt - nowSecs;
  if (left < HOUR) return translate(ENDS_IN.minutes, { count: Math.max(1, Math.floor(left / 60)) });
  // Rounded, so that a new seven-day poll doesn't read "6 days" a moment later.
  if (left < DAY) return translate(ENDS_IN.hours, { count: Math.round(left / HOUR) });
  return translate(ENDS_IN.days, { count: Math.round(left / DAY) });
}
