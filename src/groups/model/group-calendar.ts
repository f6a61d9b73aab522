// The calendar of a group: events (NIP-52) and their RSVPs.
import type { Rumor } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { CALENDAR_RSVP_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { calendarEventTags } from '#src/chat/timeline/fold/events/calendar-event-tags.ts';
import { parseRsvpStatus } from '#src/chat/timeline/fold/events/rsvp-status.ts';
import type { CalendarEntry, CalendarEventInput, RsvpEntry, RsvpStatus } from '#src/chat/timeline/fold/types.ts';

/** The tags of a group's calendar event. */
export function groupCalendarEventTags(groupId: string, input: CalendarEventInput): string[][] {
  const [identifier = [], ...others] = calendarEventTags(input);
  return [identifier, ['h', groupId], ...others];
}

/** Shared by all versions of an event. */
export const calendarAddress = ({ event, identifier, kind }: CalendarEntry): string =>
  `${kind}:${event.pubkey}:${identifier}`;

/** Each user has one RSVP per event: a new one replaces the old one. */
export function rsvpTags(groupId: string, entry: CalendarEntry, status: RsvpStatus): string[][] {
  const address = calendarAddress(entry);
  const { id, pubkey } = entry.event;
  return [
    ['a', address],
    ['d', `rsvp:${address}`],
    ['h', groupId],
    ['status', status],
    ...(isHex64(id) ? [['e', id]] : []),
    ...(isHex64(pubkey) ? [['p', pubkey]] : []),
  ];
}

/** By the address of the calendar event. */
export function rsvpsByEvent(events: readonly Rumor[]): ReadonlyMap<string, readonly RsvpEntry[]> {
  const answers = new Map<string, RsvpEntry[]>();
  for (const { created_at, kind, pubkey, tags } of events) {
    const address = kind === CALENDAR_RSVP_KIND ? tagValue(tags, 'a') : undefined;
    const status = parseRsvpStatus(tagValue(tags, 'status'));
    if (address && status) appendTo(answers, address, { pubkey, status, ms: created_at * 1000 });
  }
  return answers;
}
