import type { AppIntl } from '#src/i18n/app-intl.ts';
import { PULSE_MESSAGES } from '../pulse-messages.ts';
import { compareValues, type PulseComparison } from './compare-values.ts';

/** For example "+14%". */
export function changeText(
  { formatMessage, formatNumber }: AppIntl,
  change: PulseComparison | undefined,
): string | undefined {
  if (change?.kind === 'new') return formatMessage(PULSE_MESSAGES.changeNew);
  if (!change) return undefined;
  const percent = Math.round(change.value);
  const sign = percent > 0 ? '+' : percent < 0 ? '−' : '';
  return sign + formatNumber(Math.abs(percent) / 100, { style: 'percent', maximumFractionDigits: 0 });
}

/** Like `changeText`, for counts that are complete in both periods. */
export const formatCountChange = (intl: AppIntl, value: number, previous: number | undefined): string | undefined =>
  changeText(intl, compareValues({ value, coverage: 1 }, { value: previous, coverage: 1 }));
