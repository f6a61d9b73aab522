/** "25 Dec 2026", or with the month's whole name; empty for what is no date. */
export function formatDay(date: Date, locale: string, month: 'long' | 'short'): string {
  if (Number.isNaN(date.getTime())) return '';
  return new Intl.DateTimeFormat(locale, { year: 'numeric', month, day: 'numeric' }).format(date);
}
