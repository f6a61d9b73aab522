// Merges settings that were changed in several places. Only the changes since the last common state count; all other
// values stay as they are.
import { replaceEqualDeep } from '@tanstack/react-query';
import type { AppConfig, RailItem } from '#src/core/config/app-config.ts';
import { mergeRailLayouts } from '#src/core/config/rail-layout.ts';
import { isRecord, isTextList } from '#src/core/shapes.ts';

export type SettingsValues = Partial<AppConfig>;
type Fields = Readonly<Record<string, unknown>>;

/** Fields whose parts only make sense together. */
const WHOLE_FIELDS: ReadonlySet<string> = new Set<keyof AppConfig>(['customTheme']);
const RAIL_FIELD: keyof AppConfig = 'railLayout';

/** A field, or `field/key` for one entry of a record. */
type Path = string;
type IsOvertaken = (path: Path) => boolean;

/**
 * Applies the changes from `base` to `edited` to `onto`. A value missing in `edited` counts as unchanged. If both have
 * changed a value, that of `edited` is used unless `isOvertaken` returns true for it.
 */
export function applyEdits(
  base: SettingsValues,
  edited: SettingsValues,
  onto: SettingsValues,
  isOvertaken: IsOvertaken = () => false,
): SettingsValues {
  const before: Fields = base;
  const current: Fields = onto;
  const changes = Object.entries(edited).flatMap(([field, value]) => {
    const merged = mergeField(field, before[field], value, current[field], isOvertaken);
    return merged === undefined ? [] : [[field, merged]];
  });
  return { ...onto, ...(Object.fromEntries(changes) as SettingsValues) };
}

/** The values that can't be merged if another device has changed them as well. */
export function changedValues(base: SettingsValues, edited: SettingsValues): ReadonlyMap<Path, unknown> {
  const before: Fields = base;
  const changes = Object.entries(edited).flatMap(([field, value]): [Path, unknown][] => {
    const former = before[field];
    if (isSameValue(former, value) || isTextList(value) || field === RAIL_FIELD) return [];
    if (WHOLE_FIELDS.has(field) || !isRecord(value) || !isRecord(former)) return [[field, value]];
    const keys = [...new Set([...Object.keys(former), ...Object.keys(value)])];
    return keys.flatMap((key) =>
      isSameValue(former[key], value[key]) || isMark(value[key]) ? [] : [[`${field}/${key}`, value[key]]],
    );
  });
  return new Map(changes);
}

/** Ignores the order of fields. */
export const isSameValue = (a: unknown, b: unknown): boolean => replaceEqualDeep(a, b) === a;

function pickLatest(path: Path, before: unknown, edited: unknown, current: unknown, isOvertaken: IsOvertaken): unknown {
  if (isSameValue(before, edited)) return current;
  return !isSameValue(before, current) && isOvertaken(path) ? current : edited;
}

function mergeField(
  field: string,
  before: unknown,
  edited: unknown,
  current: unknown,
  isOvertaken: IsOvertaken,
): unknown {
  const isChangedTwice = !isSameValue(before, edited) && !isSameValue(before, current);
  if (isChangedTwice && !WHOLE_FIELDS.has(field)) {
    if (isTextList(edited) && isTextList(current)) return mergeLists(isTextList(before) ? before : [], edited, current);
    if (isRail(field, edited) && isRail(field, current)) {
      return mergeRailLayouts(isRail(field, before) ? before : [], edited, current);
    }
    if (isRecord(edited) && isRecord(current)) {
      return mergeRecords(field, isRecord(before) ? before : {}, edited, current, isOvertaken);
    }
  }
  return pickLatest(field, before, edited, current, isOvertaken);
}

const isRail = (field: string, value: unknown): value is readonly RailItem[] =>
  field === RAIL_FIELD && Array.isArray(value);

function mergeLists(before: readonly string[], edited: readonly string[], current: readonly string[]): string[] {
  const kept = current.filter((item) => edited.includes(item) || !before.includes(item));
  return [...new Set([...kept, ...edited.filter((item) => !before.includes(item))])];
}

/** For settings by room and groups of switches: each entry is merged by itself. */
function mergeRecords(
  field: string,
  before: Fields,
  edited: Fields,
  current: Fields,
  isOvertaken: IsOvertaken,
): Fields {
  const keys = new Set([...Object.keys(current), ...Object.keys(edited)]);
  return Object.fromEntries(
    Array.from(
      keys,
      (key) => [key, mergeEntry(`${field}/${key}`, before[key], edited[key], current[key], isOvertaken)] as const,
    ).filter(([, value]) => value !== undefined),
  );
}

function mergeEntry(path: Path, before: unknown, edited: unknown, current: unknown, isOvertaken: IsOvertaken): unknown {
  if (isMark(edited) && isMark(current) && edited.createdAt <= current.createdAt) return current;
  return pickLatest(path, before, edited, current, isOvertaken);
}

/** Up to which message a conversation was closed. */
const isMark = (value: unknown): value is { readonly createdAt: number } =>
  isRecord(value) && typeof value.createdAt === 'number';
