/*
 * Moves a real browser between time zones through its debugging protocol, to check that the kept
 * formatter is replaced without a reload.
 */
import { cdp } from 'vitest/browser';
import { expect, onTestFinished, test } from 'vitest';
import { formatClockTime } from './time-format.ts';

test('formatClockTime follows the device to another time zone while the page is open', async () => {
  const travelTo = (timezoneId: string) => cdp().send('Emulation.setTimezoneOverride', { timezoneId });
  onTestFinished(async () => {
    await travelTo('');
  });
  // Berlin is at UTC+1 on this date, Tokyo at UTC+9.
  const noon = Date.UTC(2026, 2, 1, 12) / 1000;
  await travelTo('Europe/Berlin');
  expect(formatClockTime(noon)).toBe('1:00 PM');
  await travelTo('Asia/Tokyo');
  expect(formatClockTime(noon)).toBe('9:00 PM');
});
