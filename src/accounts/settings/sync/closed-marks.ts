// Closed conversations are marked in a document with room for some hundred of them. The latest travel; older marks stay on
// the devices that have them.
import type { ClosedDmMark } from '#src/core/config/app-config.ts';
import { jsonBytes, MAX_VALUES_BYTES } from '../documents/document-size.ts';
import type { SettingsValues } from './merge-settings.ts';

type Mark = readonly [conversation: string, mark: ClosedDmMark];

/** The values as they go into their document. */
export function withFittingMarks(values: SettingsValues): SettingsValues {
  if (!values.closedDms || jsonBytes(values) <= MAX_VALUES_BYTES) return values;
  let bytes = jsonBytes({ ...values, closedDms: {} });
  const marks = latestFirst(values);
  const end = marks.findIndex((mark) => (bytes += bytesOf(mark)) > MAX_VALUES_BYTES);
  return { ...values, closedDms: Object.fromEntries(marks.slice(0, end)) };
}

/** A mark that an edition had no room for stays on this device: nobody has opened that conversation again. */
export function keepOlderMarks(edition: SettingsValues, before: SettingsValues, next: SettingsValues): SettingsValues {
  const oldest = latestFirst(edition).at(-1)?.[1].createdAt;
  if (oldest === undefined) return next;
  const older = latestFirst(before).filter(
    ([conversation, { createdAt }]) => createdAt <= oldest && !edition.closedDms?.[conversation],
  );
  const hadRoom = !older[0] || jsonBytes(edition) + bytesOf(older[0]) <= MAX_VALUES_BYTES;
  return hadRoom ? next : { ...next, closedDms: { ...Object.fromEntries(older), ...next.closedDms } };
}

/** The same order on all devices. */
const latestFirst = ({ closedDms = {} }: SettingsValues): Mark[] =>
  Object.entries(closedDms).toSorted(([a, { createdAt }], [b, other]) =>
    createdAt === other.createdAt ? (a < b ? -1 : 1) : other.createdAt - createdAt,
  );

/** With the comma in place of the braces. */
const bytesOf = (mark: Mark): number => jsonBytes(Object.fromEntries([mark])) - 1;
