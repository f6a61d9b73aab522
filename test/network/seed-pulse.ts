// The activity that members have recorded: how many were online and in voice channels. On weekdays, the numbers depend
// only on the hour.
import { setImmediate } from 'node:timers/promises';
import { bytesToHex } from '@noble/hashes/utils.js';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { DAY, HOUR } from '#src/core/time-format.ts';
import { wrapPulseRecord } from '#src/community/features/pulse/records/publish-record.ts';
import {
  type PulseRecord,
  type PulseSlot,
  pulseWriteKey,
  SLOT_SECS,
} from '#src/community/features/pulse/records/pulse-record.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { CHANNELS } from './seed-conversation.ts';
import { fixedBytes, memberNamed, MEMBERS } from './seed-members.ts';

const TWO_WEEKS = 14;
const FOURTEEN_MONTHS = 425;
/** Each of them has the page open for half of the day, and their times overlap. */
const WATCHERS = (['greta', 'mateo', 'yuki'] as const).map((name) => {
  const { pubkey, secretKey } = memberNamed(name);
  return { method: 'nsec', pubkey, signer: new SecretKeySigner(secretKey) } as const;
});

/** Members online by hour of the day, in UTC. There are two more on Saturdays and Sundays. */
export const ONLINE = [2, 1, 1, 1, 1, 2, 3, 5, 6, 6, 5, 5, 6, 6, 5, 5, 6, 7, 9, 10, 10, 8, 5, 3];
/** In the evening, two members talk in one channel, and one is alone in another. */
export const IN_VOICE: readonly number[] = ONLINE.map((online) => (online > 7 ? 3 : 0));
/** A new member has joined every 40 days. */
const JOINED_DAYS = 40;
const SHIFT_HOURS = 12;

const ROOMS = CHANNELS.filter(({ view }) => view === 'voice')
  .map(({ name }) => bytesToHex(fixedBytes(`channel ${name}`)) as ChannelId)
  .sort();

/** `secs` is the slot's length. */
function slotAt(start: number, secs: number, now: number): PulseSlot {
  const hour = Math.floor((start % DAY) / HOUR);
  const isWeekend = [0, 6].includes(new Date(start * 1000).getUTCDay());
  const online = ONLINE[hour]! + (isWeekend ? 2 : 0);
  const voice = IN_VOICE[hour]!;
  const members = MEMBERS.length - Math.floor((now - start) / DAY / JOINED_DAYS);
  return [secs, online * secs, voice * secs, Math.max(0, voice - 1) * secs, online, voice, voice > 0 ? 2 : 0, members];
}

const slotsFrom = (start: number, count: number, secs: number, now: number): (PulseSlot | null)[] =>
  Array.from({ length: count }, (_, index) => {
    const from = start + index * secs;
    return from + secs <= now ? slotAt(from, secs, now) : null;
  });

/** Newest first. Takes a few seconds, so it should run in the background. */
export async function* makePulseRecords(
  community: Community,
  nowSecs: number,
  { hourlyDays = TWO_WEEKS, dailyDays = FOURTEEN_MONTHS } = {},
): AsyncIterable<NostrEvent> {
  const keys = { hour: pulseWriteKey(community, 'hour'), day: pulseWriteKey(community, 'day') };
  const write = (user: (typeof WATCHERS)[number], record: PulseRecord, at: number) =>
    wrapPulseRecord(record, { communityId: community.idHex, streamKey: keys[record.type], user, ms: at * 1000 });
  const thisHour = nowSecs - (nowSecs % HOUR);
  for (let start = thisHour; start > nowSecs - hourlyDays * DAY; start -= HOUR) {
    for (const [index, watcher] of WATCHERS.entries()) {
      const hour = (start % DAY) / HOUR;
      if ((hour + 24 - index * 8) % 24 >= SHIFT_HOURS) continue;
      const slots = slotsFrom(start, HOUR / SLOT_SECS, SLOT_SECS, nowSecs);
      const session = `${watcher.pubkey.slice(0, 8)}-0000-4000-8000-000000000000`;
      const at = Math.min(nowSecs, start + HOUR);
      await setImmediate();
      yield await write(watcher, { type: 'hour', session, rev: at, start, rooms: ROOMS, slots }, at);
    }
  }
  const today = nowSecs - (nowSecs % DAY);
  for (let days = 1; days <= dailyDays; days++) {
    const start = today - days * DAY;
    const at = start + DAY + 300;
    const hours = slotsFrom(start, DAY / HOUR, HOUR, nowSecs);
    await setImmediate();
    yield await write(
      WATCHERS[days % WATCHERS.length]!,
      { type: 'day', rev: at, start, rooms: ROOMS, hours },
      Math.min(at, nowSecs),
    );
  }
}
