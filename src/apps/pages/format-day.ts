/** "25 Dec 2026", or with the full name of the month. Empty for an invalid date. */
export function formatDay(date: Date, locale: string, month: 'long' | 'short'): string {
  if (Number.isNaN(date.getTime())) return '';
  return new Intl.DateTimeFormat(locale, { year: 'numeric', month, day: 'numeric' }).format(date);
}
