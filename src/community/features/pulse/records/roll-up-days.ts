import { deviceSeconds, nowSeconds } from '#src/core/clock.ts';
import { DAY, HOUR } from '#src/core/time-format.ts';
import { dayRecordHours, mergePulseRecords, slotObservedTotal } from './merge-records.ts';
import { publishPulseRecord, type RecordAccess } from './publish-record.ts';
import type { PulseHour } from './pulse-record.ts';
import { readPulseRecords } from './read-records.ts';

/** A day's record is replaced only by one that covers at least this much more time. */
const MORE_SECS = 60;

export interface RollUp {
  readonly access: RecordAccess;
  readonly rooms: PulseHour['rooms'];
  readonly members: () => ReadonlySet<string>;
  readonly isStopped: () => boolean;
}

/**
 * Publishes daily records of the last two days, merged from all members' hourly ones, which relays delete after a
 * while.
 */
export async function rollUpDays({ access, isStopped, members, rooms }: RollUp): Promise<void> {
  const today = Math.floor(nowSeconds() / DAY) * DAY;
  for (const start of [today - DAY, today - 2 * DAY]) {
    const [hours, days] = await Promise.all([
      readPulseRecords(access, 'hour', { since: start, until: start + DAY + 2 * HOUR }),
      readPulseRecords(access, 'day', { since: start, until: nowSeconds() }),
    ]);
    if (isStopped() || hours.failures >= access.community.relays.length) return;
    const ofDay = hours.records.filter(({ record }) => record.start >= start && record.start < start + DAY);
    const slots = dayRecordHours(mergePulseRecords(ofDay, members(), new Set(rooms)), start);
    const known = days.records.map(({ author, record }) =>
      record.type === 'day' && record.start === start && members().has(author) ? slotObservedTotal(record.hours) : 0,
    );
    const total = slotObservedTotal(slots);
    if (total <= Math.max(0, ...known) + MORE_SECS) continue;
    await publishPulseRecord(access, { type: 'day', rev: deviceSeconds(), start, rooms, hours: slots });
  }
}
