'use no memo';

import { formatShortAge } from '#src/core/time-format.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useTimeUntil } from './use-time-until.ts';

const MINUTE_MS = 60_000;

/** How long ago something was: "now", "5m". Stays right for as long as the page is open, also in another language. */
export function ShortAge({ since }: { readonly since: number }) {
  useAppIntl();
  // Whole minutes are counted from the moment itself, so all devices show the same.
  const timeMs = useTimeUntil((now) => MINUTE_MS - (Math.max(now - since * 1000, 0) % MINUTE_MS));
  return formatShortAge(since, Math.floor(timeMs / 1000));
}
