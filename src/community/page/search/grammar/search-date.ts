import type { LocalDate } from '#src/community/view/channel/search-types.ts';

const DATE = /^(\d{4})-(\d{1,2})-(\d{1,2})$/;
const DAYS_AGO = new Map([
  ['today', 0],
  ['yesterday', 1],
]);

/** `undefined` for invalid dates. */
export function parseSearchDate(text: string, nowMs: number): LocalDate | undefined {
  const word = text.trim().toLowerCase();
  const daysAgo = DAYS_AGO.get(word);
  if (daysAgo !== undefined) return shiftDate(localDateOf(new Date(nowMs)), -daysAgo);
  const [, year = '', month = '', day = ''] = DATE.exec(word) ?? [];
  if (!year) return undefined;
  const written = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}` as LocalDate;
  return localDateOf(midnightOf(written)) === written ? written : undefined;
}

export const shiftDate = (date: LocalDate, days: number): LocalDate => localDateOf(midnightOf(date, days));

/** Start of the day in local time, optionally shifted by some days. */
export const secondsOfDates = (date: LocalDate, daysLater = 0): number => midnightOf(date, daysLater).getTime() / 1000;

/** Counts calendar days, because not all of them have 24 hours. */
export function midnightOf(date: LocalDate, daysLater = 0): Date {
  const [year = 0, month = 1, day = 1] = date.split('-').map(Number);
  const midnight = new Date(2000, 0, 1);
  // The constructor interprets years below 100 as 19xx.
  midnight.setFullYear(year, month - 1, day + daysLater);
  return midnight;
}

const localDateOf = (date: Date): LocalDate =>
  [
    String(date.getFullYear()).padStart(4, '0'),
    String(date.getMonth() + 1).padStart(2, '0'),
    String(date.getDate()).padStart(2, '0'),
  ].join('-') as LocalDate;
