// Followed topics and notification levels share their documents with other settings. If there are too many, some are only
// stored on the device on which they were chosen.
import type { AppConfig } from '#src/core/config/app-config.ts';
import { isRecord, isTextList } from '#src/core/shapes.ts';
import { MAX_TEXT_BYTES } from '#src/core/nostr/nip44.ts';
import { jsonBytes, MAX_DOCUMENT_BYTES, MAX_VALUES_BYTES } from '../documents/document-size.ts';
import { applyEdits, type SettingsValues } from './merge-settings.ts';

/** Lists of rooms, or records by room. */
const ROOM_FIELDS = [
  'notifLevels',
  'mutedCommunities',
  'mutedChannels',
  'topicSubscriptions',
] as const satisfies readonly (keyof AppConfig)[];

/** Encryption pads documents of this size to a multiple of this (NIP-44). */
const PADDED_BYTES = 8_192;

/**
 * The values as they are written to the document. Rooms in its last edition come first, so that all devices leave out
 * the same ones. If relays accept large documents, none of those rooms is left out: a device with an older build would
 * take it for removed.
 */
export function withFittingRooms(
  values: SettingsValues,
  last: SettingsValues,
  isLargeAccepted: boolean,
): SettingsValues {
  const limit = isLargeAccepted ? largeLimit(last) : MAX_VALUES_BYTES;
  if (jsonBytes(values) <= limit) return values;
  const known = roomsIn(last);
  const rooms = [...roomsIn(values)].toSorted(
    (a, b) => Number(known.has(b)) - Number(known.has(a)) || (a < b ? -1 : 1),
  );
  let bytes = jsonBytes(withRooms(values, () => false));
  const end = rooms.findIndex((room) => (bytes += bytesOf(values, room)) > limit);
  const fitting = new Set(end < 0 ? rooms : rooms.slice(0, end));
  return withRooms(values, (room) => fitting.has(room));
}

/** With these values, the encrypted document doesn't become larger than the last one. */
function largeLimit(last: SettingsValues): number {
  const spare = MAX_DOCUMENT_BYTES - MAX_VALUES_BYTES;
  const padded = Math.ceil((jsonBytes(last) + spare) / PADDED_BYTES) * PADDED_BYTES;
  return Math.max(MAX_VALUES_BYTES, Math.min(padded, MAX_TEXT_BYTES) - spare);
}

/**
 * Keeps rooms on this device for which an edition had no space: they weren't removed by the user. `last`: the edition
 * before it. `current`: the settings of this device, and `next` after merging the edition.
 */
export function keepRoomsWithoutSpace(
  edition: SettingsValues,
  last: SettingsValues,
  current: SettingsValues,
  next: SettingsValues,
): SettingsValues {
  const [written, known] = [roomsIn(edition), roomsIn(last)];
  const missing = [...known].filter((room) => !written.has(room) && roomsIn(current).has(room)).toSorted();
  const [first] = missing;
  // New rooms are only added if there is space for all others.
  const hadSpace = first === undefined || [...written].some((room) => !known.has(room));
  const bytes = jsonBytes(edition);
  if (hadSpace || bytes > MAX_VALUES_BYTES || bytes + bytesOf(current, first) <= MAX_VALUES_BYTES) return next;
  return applyEdits(
    withRooms(current, (room) => !missing.includes(room)),
    current,
    next,
  );
}

/** Removes all other rooms. */
export function withRooms<Values extends SettingsValues>(values: Values, isKept: (room: string) => boolean): Values {
  const fields = ROOM_FIELDS.flatMap((field): [string, unknown][] => {
    const value: unknown = values[field];
    if (isTextList(value)) return [[field, value.filter(isKept)]];
    return isRecord(value) ? [[field, Object.fromEntries(Object.entries(value).filter(([room]) => isKept(room)))]] : [];
  });
  return { ...values, ...(Object.fromEntries(fields) as Partial<Values>) };
}

const roomsIn = (values: SettingsValues): ReadonlySet<string> =>
  new Set(ROOM_FIELDS.flatMap((field) => keysOf(values[field])));

const keysOf = (value: unknown): readonly string[] =>
  isTextList(value) ? value : isRecord(value) ? Object.keys(value) : [];

/** How much a room adds to the document, including the commas. */
const bytesOf = (values: SettingsValues, room: string): number =>
  ROOM_FIELDS.reduce((bytes, field) => {
    const value: unknown = values[field];
    if (isTextList(value)) return bytes + (value.includes(room) ? jsonBytes(room) + 1 : 0);
    return bytes + (isRecord(value) && room in value ? jsonBytes({ [room]: value[room] }) - 1 : 0);
  }, 0);
