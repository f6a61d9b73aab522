// Calendar events (NIP-52), all-day or timed, and their participants.
import { isHex64 } from '#src/core/contracts/ids.ts';
import { CALENDAR_DATE_KIND, CALENDAR_TIME_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue, tagValues } from '#src/core/nostr/tags.ts';
import { withPlainTexts } from '#src/chat/render/text/direction-overrides.ts';
import type {
  CalendarEntry,
  CalendarParticipant,
  RsvpEntry,
  RsvpStatus,
  RsvpTally,
  TimelineMessage,
} from '../types.ts';
import { newestByPerson } from './newest-by-person.ts';

const DAY_SECS = 86_400;
const START_FORMS = {
  [CALENDAR_DATE_KIND]: /^\d{4}-\d{2}-\d{2}$/,
  [CALENDAR_TIME_KIND]: /^\d+$/,
};

/** `undefined` for an event without an identifier, a title or a valid start for its kind. */
export function parseCalendarEvent(event: TimelineMessage): CalendarEntry | undefined {
  const { kind } = event;
  if (kind !== CALENDAR_DATE_KIND && kind !== CALENDAR_TIME_KIND) return undefined;
  const { content, tags } = withPlainTexts(event);
  const read = (name: string) => tagValue(tags, name) || undefined;
  const [identifier, title, start] = [tagValue(event.tags, 'd'), read('title'), read('start')];
  if (!identifier || !title || !start || !START_FORMS[kind].test(start)) return undefined;
  return {
    identifier,
    kind,
    title,
    start,
    end: read('end'),
    startTzid: read('start_tzid'),
    summary: read('summary'),
    image: read('image'),
    location: read('location'),
    hashtags: tagValues(tags, 't'),
    references: tagValues(tags, 'r'),
    participants: tags.flatMap(participantOf),
    description: content,
    groupId: read('h'),
    event,
  };
}

function participantOf([name, pubkey, relay, role]: readonly string[]): CalendarParticipant[] {
  if (name !== 'p' || !isHex64(pubkey)) return [];
  return [{ pubkey, ...(relay && { relay }), ...(role && { role }) }];
}

const addressOf = ({ kind, pubkey, tags }: TimelineMessage) => `${kind}:${pubkey}:${tagValue(tags, 'd') ?? ''}`;

/**
 * Editing a calendar event publishes a new edition. Answers and deletions refer to one edition but apply to all of
 * them.
 */
export const editionsOf = (event: TimelineMessage, events: readonly TimelineMessage[]): readonly TimelineMessage[] =>
  events.filter((each) => addressOf(each) === addressOf(event));

/** The newest edition of each event, ordered by start. */
export function dedupeCalendarEvents(events: readonly TimelineMessage[]): CalendarEntry[] {
  const newest = new Map<string, TimelineMessage>();
  for (const event of events) {
    const address = addressOf(event);
    const known = newest.get(address);
    if (!known || event.created_at > known.created_at) newest.set(address, event);
  }
  const entries = [...newest.values()].flatMap((event) => parseCalendarEvent(event) ?? []);
  return entries.sort((a, b) => calendarStartSeconds(a) - calendarStartSeconds(b));
}

type Times = Pick<CalendarEntry, 'kind' | 'start' | 'end'>;

/** Unix seconds; for all-day events the start of the first day in UTC. */
export const calendarStartSeconds = ({ kind, start }: Times): number => readTime(kind, start) ?? 0;

/** When the event is over in every time zone. */
export const calendarOverSeconds = (event: Times): number =>
  calendarEndSeconds(event) + (event.kind === CALENDAR_DATE_KIND ? 2 * DAY_SECS : 0);

/** Events without an end return their start; all-day events the start of their last day. */
const calendarEndSeconds = (event: Times): number =>
  (event.end && readTime(event.kind, event.end)) || calendarStartSeconds(event);

/** All-day events end at midnight in the reader's time zone. */
export function isCalendarEventCurrent(event: Times, nowSecs: number): boolean {
  if (event.kind === CALENDAR_TIME_KIND) return calendarEndSeconds(event) >= nowSecs;
  const end = new Date(Math.max(calendarEndSeconds(event), calendarStartSeconds(event) + DAY_SECS) * 1000);
  return new Date(end.getUTCFullYear(), end.getUTCMonth(), end.getUTCDate()).getTime() / 1000 > nowSecs;
}

function readTime(kind: number, text: string): number | undefined {
  const seconds = kind === CALENDAR_TIME_KIND ? Number(text) : Math.floor(Date.parse(`${text}T00:00:00Z`) / 1000);
  return Number.isFinite(seconds) ? seconds : undefined;
}

/** Counts each person's newest answer. */
export function tallyRsvps(entries: readonly RsvpEntry[], me?: string): RsvpTally {
  const answers = newestByPerson(entries);
  const peopleWith = (status: RsvpStatus) =>
    [...answers.values()].flatMap((answer) => (answer.status === status ? [answer.pubkey] : []));
  const mine = me === undefined ? undefined : answers.get(me)?.status;
  return {
    accepted: peopleWith('accepted'),
    declined: peopleWith('declined'),
    tentative: peopleWith('tentative'),
    ...(mine && { mine }),
  };
}
