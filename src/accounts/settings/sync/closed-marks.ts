// Closed conversations and accepted message requests share a document that has space for some hundred of them. The
// latest ones are synced; older ones stay on the devices that have them.
import type { ClosedDmMark } from '#src/core/config/app-config.ts';
import { jsonBytes, MAX_VALUES_BYTES } from '../documents/document-size.ts';
import type { SettingsValues } from './merge-settings.ts';

type Mark = readonly [conversation: string, mark: ClosedDmMark];

/**
 * Fixed, so that all devices choose the same entries whatever else they have. Otherwise they would keep correcting each
 * other.
 */
const MAX_ACCEPTED_BYTES = (MAX_VALUES_BYTES * 3) / 4;

/** The values as they are written to the document. */
export function withFittingEntries(all: SettingsValues): SettingsValues {
  const values = all.acceptedDms ? { ...all, acceptedDms: latestAccepted(all.acceptedDms) } : all;
  if (!values.closedDms || jsonBytes(values) <= MAX_VALUES_BYTES) return values;
  let bytes = jsonBytes({ ...values, closedDms: {} });
  const marks = latestFirst(values);
  const end = marks.findIndex((mark) => (bytes += bytesOf(mark)) > MAX_VALUES_BYTES);
  return { ...values, closedDms: Object.fromEntries(marks.slice(0, end)) };
}

/** Keeps entries on this device for which an edition had no space: they weren't removed by the user. */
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
  // At the beginning of the list, so that they are still the first to be left out.
  return { ...next, acceptedDms: [...new Set([...older, ...(next.acceptedDms ?? [])])] };
}

/** The end of the list, as much as fits. */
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

/** Counts the comma instead of the braces. */
const bytesOf = (mark: Mark): number => jsonBytes(Object.fromEntries([mark])) - 1;
