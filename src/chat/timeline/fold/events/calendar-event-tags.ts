import { isHex64 } from '#src/core/contracts/ids.ts';
import { CALENDAR_TIME_KIND } from '#src/core/nostr/kinds.ts';
import type { CalendarEventInput } from '../types.ts';

/** The tags of a calendar event, which `parseCalendarEvent` reads. */
export function calendarEventTags(input: CalendarEventInput): string[][] {
  const { identifier, kind, title, start, end, startTzid, summary, image, location } = input;
  const texts = [
    ['end', end],
    ['start_tzid', kind === CALENDAR_TIME_KIND ? startTzid : undefined],
    ['summary', summary],
    ['image', image],
    ['location', location],
  ].filter((tag): tag is [string, string] => Boolean(tag[1]));
  const trimmed = (name: string, values: readonly string[] = []) =>
    values.flatMap((value) => (value.trim() ? [[name, value.trim()]] : []));
  const participants = (input.participants ?? []).filter(({ pubkey }) => isHex64(pubkey));
  return [
    ['d', identifier],
    ['title', title],
    ['start', start],
    ...texts,
    ...trimmed('t', input.hashtags),
    ...trimmed('r', input.references),
    ...participants.map(({ pubkey, relay = '', role }) => ['p', pubkey, relay, ...(role ? [role] : [])]),
  ];
}
