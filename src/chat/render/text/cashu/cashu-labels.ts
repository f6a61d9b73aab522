import { currentLocale } from '#src/i18n/translate.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';

const CURRENCY_SIGNS: Readonly<Record<string, string>> = { usd: '$', eur: '€' };

/** Currencies are counted in cents. Units are lower case; unknown ones are shown as in the token. */
export function formatCashuAmount(amount: number, unit: string): string {
  const sign = Object.hasOwn(CURRENCY_SIGNS, unit) ? CURRENCY_SIGNS[unit] : undefined;
  return sign ? sign + (amount / 100).toFixed(2) : `${amount.toLocaleString(currentLocale())} ${unit}`;
}

export const mintHostLabel = (mint: string): string => (mint ? parseUrl(mint)?.host || mint : 'unknown mint');
