// The format of the members' activity records. Each device with an open page records what it has observed itself.
import { type ChannelId, type CommunityId, isHex64 } from '#src/core/contracts/ids.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { DAY, HOUR } from '#src/core/time-format.ts';
import { appDataStreamKey } from '#src/community/protocol/app-data/app-data-streams.ts';
import type { Community, StreamKey } from '#src/community/protocol/types.ts';

const APP_ID = 'app.ostrel.pulse.v1';
const VERSION = 1;
export const SLOT_SECS = 300;
/** After this time, relays may delete hourly records. Daily ones stay. */
export const HOUR_LIFETIME_SECS = 31 * DAY;

/**
 * One period of time. The second to fourth number are seconds added up over all members: two members for a minute are
 * 120.
 */
export type PulseSlot = readonly [
  /** For how many seconds the period was observed. */
  observed: number,
  online: number,
  inVoice: number,
  /** In voice together with others. */
  together: number,
  mostOnline: number,
  /** `NO_VOICE` if this is unknown. */
  mostInVoice: number,
  mostRooms: number,
  /** The community's number of members; -1 if unknown. */
  members: number,
];
export const NO_VOICE = -1;
export const EMPTY_SLOT: PulseSlot = [0, 0, 0, 0, 0, 0, 0, -1];

interface RecordHead {
  /** The revision. Of several records about the same time, the highest one counts. */
  readonly rev: number;
  /** Unix seconds. */
  readonly start: number;
  /** The observed public voice channels. */
  readonly rooms: readonly ChannelId[];
}
export interface PulseHour extends RecordHead {
  readonly type: 'hour';
  /** Identifies one run of a recorder. */
  readonly session: string;
  readonly slots: readonly (PulseSlot | null)[];
}
export interface PulseDay extends RecordHead {
  readonly type: 'day';
  readonly hours: readonly (PulseSlot | null)[];
}
export type PulseRecord = PulseHour | PulseDay;
export type PulseRecordType = PulseRecord['type'];

/** The value of the record's "d" tag. */
export const pulseTag = (type: PulseRecordType): string => `${APP_ID}:${type}`;

const labelOf = (type: PulseRecordType, communityId: CommunityId) => `${pulseTag(type)}:${communityId}`;

export const pulseWriteKey = ({ idHex, root, rootEpoch }: Community, type: PulseRecordType): StreamKey =>
  appDataStreamKey(root, labelOf(type, idHex), rootEpoch);

export const pulseReadKeys = ({ heldRoots, idHex }: Community, type: PulseRecordType): StreamKey[] =>
  heldRoots.map(({ epoch, key }) => appDataStreamKey(key, labelOf(type, idHex), epoch));

/** Serializes the fields in a fixed order. */
export function pulseRecordJson(communityId: CommunityId, record: PulseRecord): string {
  const { rev, rooms, start, type } = record;
  const head = { app: APP_ID, v: VERSION, type, community: communityId };
  return JSON.stringify(
    record.type === 'hour'
      ? { ...head, session: record.session, rev, start, rooms, slots: record.slots }
      : { ...head, rev, start, rooms, hours: record.hours },
  );
}

const MAX_LENGTH = 16_384;
const MAX_ROOMS = 1_000;
const MAX_PEOPLE = 100_000;
const AHEAD_SECS = 120;

/** `undefined` for invalid records, and for those of other communities or of the future. */
export function parsePulseRecord(text: string, communityId: CommunityId, nowSecs: number): PulseRecord | undefined {
  const json = text.length <= MAX_LENGTH ? parseJsonObject(text) : undefined;
  if (!json || json.app !== APP_ID || json.v !== VERSION || json.community !== communityId) return undefined;
  const { hours, rev, rooms, session, slots, start, type } = json;
  if (!isCount(rev, 1) || !isCount(start, 0, nowSecs + AHEAD_SECS) || !areRooms(rooms)) return undefined;
  const head = { rev, start, rooms };
  if (type === 'hour' && isSession(session) && start % HOUR === 0 && areSlots(slots, HOUR / SLOT_SECS, SLOT_SECS)) {
    return { type, session, ...head, slots };
  }
  return type === 'day' && start % DAY === 0 && areSlots(hours, DAY / HOUR, HOUR)
    ? { type, ...head, hours }
    : undefined;
}

const isCount = (value: unknown, least: number, most = Infinity): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most;

const isSession = (value: unknown): value is string => typeof value === 'string' && /^[a-f0-9-]{36}$/.test(value);

const areRooms = (value: unknown): value is readonly ChannelId[] =>
  Array.isArray(value) && value.length <= MAX_ROOMS && value.every(isHex64);

const areSlots = (value: unknown, count: number, maxObserved: number): value is readonly (PulseSlot | null)[] =>
  Array.isArray(value) &&
  value.length === count &&
  value.every((slot) => slot === null || isValidPulseSlot(slot, maxObserved));

function isValidPulseSlot(value: unknown, maxObserved: number): value is PulseSlot {
  if (!Array.isArray(value) || value.length !== EMPTY_SLOT.length || !value.every(Number.isFinite)) return false;
  const [observed, online, inVoice, together, mostOnline, mostInVoice, mostRooms, members] =
    value as unknown as PulseSlot;
  // Tolerance for rounded sums.
  const isSum = (sum: number, most: number, slack: number) => sum >= 0 && sum <= most + slack;
  const isSound =
    observed > 0 &&
    observed <= maxObserved &&
    isCount(mostOnline, 0, MAX_PEOPLE) &&
    isSum(online, mostOnline * observed, 1) &&
    isCount(members, -1, MAX_PEOPLE);
  if (mostInVoice === NO_VOICE) return isSound && inVoice === 0 && together === 0 && mostRooms === 0;
  return (
    isSound &&
    isCount(mostInVoice, 0, MAX_PEOPLE) &&
    isCount(mostRooms, 0, MAX_ROOMS) &&
    isSum(inVoice, mostInVoice * observed, 1) &&
    isSum(together, inVoice, 1e-6)
  );
}
