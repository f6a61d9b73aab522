// Merges the records of many members, some of which are wrong or incomplete. All clients compute the same median.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { DAY, HOUR } from '#src/core/time-format.ts';
import { NO_VOICE, type PulseRecord, type PulseSlot, SLOT_SECS } from './pulse-record.ts';

export interface PulseRecordEntry {
  readonly author: Pubkey;
  readonly record: PulseRecord;
}

/** `personSeconds` and `sharedSeconds` are added up over all members. */
interface OnlineStats {
  readonly observed: number;
  readonly personSeconds: number;
  readonly peak: number;
}
interface VoiceStats extends OnlineStats {
  /** In voice together with others. */
  readonly sharedSeconds: number;
  readonly rooms: number;
}

/** The merged records of one clock hour. */
export interface PulseHourStats {
  readonly start: number;
  readonly online: OnlineStats | undefined;
  readonly voice: VoiceStats | undefined;
  readonly members: number | undefined;
  readonly observers: number;
}

export type PulseHours = ReadonlyMap<number, PulseHourStats>;

const SLOT_TOLERANCE_SECS = 15;
const HOUR_TOLERANCE_SECS = 60;

/**
 * The median of several observers' slots for the same time. Leaves out those that have observed it for a shorter time.
 */
export function consensusSlot(slots: readonly PulseSlot[], toleranceSecs: number): PulseSlot | undefined {
  if (slots.length === 0) return undefined;
  const observed = Math.max(...slots.map(([each]) => each));
  const asked = slots.filter(([each]) => each >= observed - toleranceSecs);
  const median = (field: number) => lowerMedian(asked.map((slot) => slot[field]!));
  const members = asked.map((slot) => slot[7]).filter((count) => count >= 0);
  return [
    observed,
    median(1),
    median(2),
    median(3),
    median(4),
    median(5),
    median(6),
    members.length > 0 ? lowerMedian(members) : -1,
  ];
}

const lowerMedian = (numbers: readonly number[]): number =>
  numbers.toSorted((a, b) => a - b)[Math.floor((numbers.length - 1) / 2)]!;

/** The slots for one period of time, by observer. */
interface Seen {
  readonly online: Map<string, PulseSlot>;
  readonly voice: Map<string, PulseSlot>;
  readonly observers: Set<Pubkey>;
}

/** Keyed by the start of the hour. `rooms`: the voice channels that the statistics include. */
export function mergePulseRecords(
  entries: readonly PulseRecordEntry[],
  members: ReadonlySet<string>,
  rooms: ReadonlySet<string>,
): PulseHours {
  const minutes = new Map<number, Seen>();
  const hours = new Map<number, Seen>();
  for (const { author, record } of newestRecords(entries.filter(({ author }) => members.has(author)))) {
    const knowsVoice = record.rooms.every((room) => rooms.has(room));
    const [seen, slots, secs] =
      record.type === 'hour' ? [minutes, record.slots, SLOT_SECS] : [hours, record.hours, HOUR];
    for (const [index, slot] of slots.entries()) {
      if (!slot) continue;
      const { observers, online, voice } = seenAt(seen, record.start + index * secs);
      observers.add(author);
      hear(online, author, slot);
      if (knowsVoice && slot[5] !== NO_VOICE) hear(voice, author, slot);
    }
  }
  const parts = new Map<number, Seen[]>();
  for (const [start, seen] of minutes) appendTo(parts, start - (start % HOUR), seen);
  for (const [start, of] of parts) addHour(seenAt(hours, start), of);
  return new Map(Array.from(hours, ([start, seen]) => [start, hourStats(start, seen)]));
}

/** Same result as merging all records, but computes only the hours in `fresh` again. */
export function mergeFreshRecords(
  merged: PulseHours,
  entries: readonly PulseRecordEntry[],
  fresh: readonly PulseRecordEntry[],
  members: ReadonlySet<string>,
  rooms: ReadonlySet<string>,
): PulseHours {
  const starts = new Set(fresh.map(({ record }) => record.start));
  const isTouched = ({ record }: PulseRecordEntry) =>
    record.type === 'hour'
      ? starts.has(record.start)
      : [...starts].some((start) => start >= record.start && start < record.start + DAY);
  const again = mergePulseRecords([...entries.filter(isTouched), ...fresh], members, rooms);
  return new Map([...merged, ...[...again].filter(([start]) => starts.has(start))]);
}

/** Each member counts once, with the page that has observed for the longest time. */
function hear(said: Map<string, PulseSlot>, author: Pubkey, slot: PulseSlot): void {
  if (slot[0] > (said.get(author)?.[0] ?? 0)) said.set(author, slot);
}

function seenAt(all: Map<number, Seen>, start: number): Seen {
  const known = all.get(start) ?? { online: new Map(), voice: new Map(), observers: new Set() };
  all.set(start, known);
  return known;
}

/** The latest revision of each record. */
export function newestRecords(entries: readonly PulseRecordEntry[]): Iterable<PulseRecordEntry> {
  const newest = new Map<string, PulseRecordEntry>();
  for (const entry of entries) {
    const { author, record } = entry;
    const key = `${author}:${record.type === 'hour' ? record.session : ''}:${record.start}`;
    if (record.rev > (newest.get(key)?.record.rev ?? 0)) newest.set(key, entry);
  }
  return newest.values();
}

/** Adds the merged five-minute slots to the hour, once for each member who has observed them. */
function addHour(hour: Seen, parts: readonly Seen[]): void {
  const isKnown = (slot: PulseSlot | undefined) => slot !== undefined;
  const agreed = parts.map((part) => {
    const all = consensusSlot([...part.online.values()], SLOT_TOLERANCE_SECS);
    const isSame = [...part.online].every(([author, slot]) => part.voice.get(author) === slot);
    return { online: all, voice: isSame ? all : consensusSlot([...part.voice.values()], SLOT_TOLERANCE_SECS) };
  });
  const online = agreed.map((part) => part.online).filter(isKnown);
  const voice = agreed.map((part) => part.voice).filter(isKnown);
  const sum = (slots: readonly PulseSlot[], field: number) => slots.reduce((total, slot) => total + slot[field]!, 0);
  const most = (slots: readonly PulseSlot[], field: number) => Math.max(...slots.map((slot) => slot[field]!));
  const members = online.findLast((slot) => slot[7] >= 0)?.[7] ?? -1;
  const sayForAll = (kind: 'online' | 'voice', slot: PulseSlot) => {
    // A separate key, as the same member may also have a record of the whole day.
    for (const part of parts) for (const author of part[kind].keys()) hour[kind].set(`minutes ${author}`, slot);
  };
  if (online.length > 0) {
    sayForAll('online', [sum(online, 0), sum(online, 1), 0, 0, most(online, 4), 0, 0, members]);
  }
  if (voice.length > 0) {
    const [seconds, together, people, rooms] = [sum(voice, 2), sum(voice, 3), most(voice, 5), most(voice, 6)];
    sayForAll('voice', [sum(voice, 0), 0, seconds, together, 0, people, rooms, -1]);
  }
  for (const { observers } of parts) for (const author of observers) hour.observers.add(author);
}

function hourStats(start: number, { observers, ...seen }: Seen): PulseHourStats {
  const online = consensusSlot([...seen.online.values()], HOUR_TOLERANCE_SECS);
  const voice = consensusSlot([...seen.voice.values()], HOUR_TOLERANCE_SECS);
  return {
    start,
    online: online && { observed: online[0], personSeconds: online[1], peak: online[4] },
    voice: voice && {
      observed: voice[0],
      personSeconds: voice[2],
      sharedSeconds: voice[3],
      peak: voice[5],
      rooms: voice[6],
    },
    members: online && online[7] >= 0 ? online[7] : undefined,
    observers: observers.size,
  };
}

/** The hours of a day, in the format of its record. */
export const dayRecordHours = (hours: PulseHours, dayStart: number): (PulseSlot | null)[] =>
  Array.from({ length: DAY / HOUR }, (_, index) => recordedHour(hours.get(dayStart + index * HOUR)));

function recordedHour(stats: PulseHourStats | undefined): PulseSlot | null {
  if (!stats?.online) return null;
  const { members = -1, online, voice } = stats;
  if (!voice || Math.abs(online.observed - voice.observed) > HOUR_TOLERANCE_SECS) {
    return [online.observed, online.personSeconds, 0, 0, online.peak, NO_VOICE, 0, members];
  }
  const observed = Math.max(online.observed, voice.observed);
  const { peak, personSeconds, rooms, sharedSeconds } = voice;
  return [observed, online.personSeconds, personSeconds, sharedSeconds, online.peak, peak, rooms, members];
}

/** In seconds. */
export const slotObservedTotal = (slots: readonly (PulseSlot | null)[]): number =>
  slots.reduce((total, slot) => total + (slot?.[0] ?? 0), 0);
