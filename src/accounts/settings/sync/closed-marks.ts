// Closed conversations and accepted requests share a document with room for some hundred of them. The latest travel; older
// ones stay on the devices that have them.
import type { ClosedDmMark } from '#src/core/config/app-config.ts';
import { jsonBytes, MAX_VALUES_BYTES } from '../documents/document-size.ts';
import type { SettingsValues } from './merge-settings.ts';

type Mark = readonly [conversation: string, mark: ClosedDmMark];

/** The same on all devices, whatever else they have to say, or each would go on to correct the others. */
const MAX_ACCEPTED_BYTES = (MAX_VALUES_BYTES * 3) / 4;

/** The values as they go into their document. */
export function withFittingEntries(all: SettingsValues): SettingsValues {
  const values = all.acceptedDms ? { ...all, acceptedDms: latestAccepted(all.acceptedDms) } : all;
  if (!values.closedDms || jsonBytes(values) <= MAX_VALUES_BYTES) return values;
  let bytes = jsonBytes({ ...values, closedDms: {} });
  const marks = latestFirst(values);
  const end = marks.findIndex((mark) => (bytes += bytesOf(mark)) > MAX_VALUES_BYTES);
  return { ...values, closedDms: Object.fromEntries(marks.slice(0, end)) };
}

/** What an edition had no room for stays on this device: nobody has taken it back. */
export const keepOlderEntries = (
  edition: SettingsValues,
  before: SettingsValues,
  next: SettingsValues,
): SettingsValues => keepOlderAccepted(edition, before, keepOlderMarks(edition, before, next));

function keepOlderMarks(edition: SettingsValues, before: SettingsValues, next: SettingsValues): SettingsValues {
  const oldest = latestFirst(edition).at(-1)?.[1].createdAt;
  if (oldest === undefined) return next;
  const older = latestFirst(before).filter(
    ([conversation, { createdAt }]) => createdAt <= oldest && !edition.closedDms?.[conversation],
  );
  const hadRoom = !older[0] || jsonBytes(edition) + bytesOf(older[0]) <= MAX_VALUES_BYTES;
  return hadRoom ? next : { ...next, closedDms: { ...Object.fromEntries(older), ...next.closedDms } };
}

function keepOlderAccepted(edition: SettingsValues, before: SettingsValues, next: SettingsValues): SettingsValues {
  const [sent, accepted] = [new Set(edition.acceptedDms), before.acceptedDms ?? []];
  const first = accepted.findIndex((person) => sent.has(person));
  const older = first < 0 ? accepted : accepted.slice(0, first);
  const hadRoom = latestAccepted([...older.slice(-1), ...sent]).length > sent.size;
  if (older.length === 0 || hadRoom) return next;
  // They stay the first to be left out.
  return { ...next, acceptedDms: [...new Set([...older, ...(next.acceptedDms ?? [])])] };
}

/** The list's end. */
function latestAccepted(accepted: readonly string[]): readonly string[] {
  let bytes = 0;
  const last = accepted.findLastIndex((person) => (bytes += jsonBytes(person) + 1) > MAX_ACCEPTED_BYTES);
  return accepted.slice(last + 1);
}

/** The same order on all devices. */
const latestFirst = ({ closedDms = {} }: SettingsValues): Mark[] =>
  Object.entries(closedDms).toSorted(([a, { createdAt }], [b, other]) =>
    createdAt === other.createdAt ? (a < b ? -1 : 1) : other.createdAt - createdAt,
  );

/** With the comma in place of the braces. */
const bytesOf = (mark: Mark): number => jsonBytes(Object.fromEntries([mark])) - 1;
