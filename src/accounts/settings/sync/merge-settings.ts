// Merges settings that were changed in several places. Only the changes since the last common state count; all other
// values stay as they are.
import { replaceEqualDeep } from '@tanstack/react-query';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { isRecord, isTextList } from '#src/core/shapes.ts';

export type SettingsValues = Partial<AppConfig>;
type Fields = Readonly<Record<string, unknown>>;

/** Fields whose parts only make sense together. */
const WHOLE_FIELDS: ReadonlySet<string> = new Set<keyof AppConfig>(['customTheme']);

/** Applies the changes from `base` to `edited` to `onto`. A value missing in `edited` counts as unchanged. */
export function applyEdits(base: SettingsValues, edited: SettingsValues, onto: SettingsValues): SettingsValues {
  const before: Fields = base;
  const current: Fields = onto;
  const changes = Object.entries(edited).flatMap(([field, value]) => {
    const merged = WHOLE_FIELDS.has(field)
      ? pickChanged(before[field], value, current[field])
      : mergeValue(before[field], value, current[field]);
    return merged === undefined ? [] : [[field, merged]];
  });
  return { ...onto, ...(Object.fromEntries(changes) as SettingsValues) };
}

/** Ignores the order of fields. */
export const isSameValue = (a: unknown, b: unknown): boolean => replaceEqualDeep(a, b) === a;

const pickChanged = (before: unknown, edited: unknown, current: unknown): unknown =>
  isSameValue(before, edited) ? current : edited;

function mergeValue(before: unknown, edited: unknown, current: unknown): unknown {
  if (isSameValue(before, edited)) return current;
  if (isSameValue(before, current)) return edited;
  if (isTextList(edited) && isTextList(current)) return mergeLists(isTextList(before) ? before : [], edited, current);
  if (isRecord(edited) && isRecord(current)) return mergeRecords(isRecord(before) ? before : {}, edited, current);
  return edited;
}

function mergeLists(before: readonly string[], edited: readonly string[], current: readonly string[]): string[] {
  const kept = current.filter((item) => edited.includes(item) || !before.includes(item));
  return [...new Set([...kept, ...edited.filter((item) => !before.includes(item))])];
}

/** For settings by room and groups of switches: each entry is merged by itself. */
function mergeRecords(before: Fields, edited: Fields, current: Fields): Fields {
  const keys = new Set([...Object.keys(current), ...Object.keys(edited)]);
  return Object.fromEntries(
    Array.from(keys, (key) => [key, mergeEntry(before[key], edited[key], current[key])] as const).filter(
      ([, value]) => value !== undefined,
    ),
  );
}

function mergeEntry(before: unknown, edited: unknown, current: unknown): unknown {
  const isOvertaken = isMark(edited) && isMark(current) && edited.createdAt <= current.createdAt;
  return isOvertaken ? current : pickChanged(before, edited, current);
}

/** Up to which message a conversation was closed. */
const isMark = (value: unknown): value is { readonly createdAt: number } =>
  isRecord(value) && typeof value.createdAt === 'number';
