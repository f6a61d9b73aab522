import { nowSeconds } from '#src/core/clock.ts';
import { currentLocale, translate } from '#src/i18n/translate.ts';
import { isSameLocalDay } from '../window/continuation.ts';

const TODAY = { id: 'messageTimeline.today', defaultMessage: 'Today' };
const YESTERDAY = { id: 'messageTimeline.yesterday', defaultMessage: 'Yesterday' };

/** The name of the day of a Unix time, in the device's time zone. */
export function dayLabel(seconds: number, now = nowSeconds()): string {
  if (isSameLocalDay(seconds, now)) return translate(TODAY);
  const date = new Date(seconds * 1000);
  const today = new Date(now * 1000);
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
  if (isSameLocalDay(seconds, yesterday.getTime() / 1000)) return translate(YESTERDAY);
  const year = date.getFullYear() === today.getFullYear() ? undefined : 'numeric';
  return date.toLocaleDateString(currentLocale(), { month: 'long', day: 'numeric', year });
}
