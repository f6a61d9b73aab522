// Converts dates and times to and from the text values of form fields, in the user's time zone.

/** `date` is a whole day, "2026-05-01"; `datetime` includes the time, "2026-05-01T18:30". */
export type PickerMode = 'date' | 'datetime';

export interface TimeSlot {
  readonly h: number;
  readonly m: number;
}

export const HALF_HOUR_SLOTS: readonly TimeSlot[] = Array.from({ length: 48 }, (_, index) => ({
  h: Math.floor(index / 2),
  m: (index % 2) * 30,
}));

const twoDigits = (value: number): string => String(value).padStart(2, '0');

export const toDateValue = (date: Date): string =>
  `${String(date.getFullYear()).padStart(4, '0')}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;

export const toDateTimeValue = (date: Date): string =>
  `${toDateValue(date)}T${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;

/** `undefined` for an empty or invalid text. */
export function parsePickerValue(text: string): Date | undefined {
  // A date without a time would be parsed as UTC.
  const date = new Date(/^\d{4}-\d{2}-\d{2}$/.test(text) ? `${text}T00:00` : text);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/** The same day at another time. */
export const atTime = (day: Date, { h, m }: TimeSlot): Date =>
  new Date(day.getFullYear(), day.getMonth(), day.getDate(), h, m);

/** Formatted for the locale. */
export const slotLabel = (slot: TimeSlot, locale: string): string =>
  atTime(new Date(2000, 0), slot).toLocaleTimeString(locale, { hour: 'numeric', minute: '2-digit' });
