'use no memo';

import { formatShortAge } from '#src/core/time-format.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useTimeUntil } from './use-time-until.ts';

const MINUTE_MS = 60_000;

/** The age of something: "now", "5m". Updates itself over time and when the language changes. */
export function ShortAge({ since }: { readonly since: number }) {
  useAppIntl();
  // Counts full minutes from the timestamp itself, so that all devices show the same.
  const timeMs = useTimeUntil((now) => MINUTE_MS - (Math.max(now - since * 1000, 0) % MINUTE_MS));
  return formatShortAge(since, Math.floor(timeMs / 1000));
}
