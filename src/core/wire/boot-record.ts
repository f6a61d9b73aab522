// Threads and builds of git repositories are read from the beginning once, and after that only new events. For each
// relay, a record says which of them it has sent completely, and until when.
import type { NostrFilter } from '../contracts/events.ts';
import { GIT_CI_KINDS, GIT_COMMENT_KIND, GIT_STATUS_KINDS } from '../nostr/git-kinds.ts';
import type { BootRecord } from './types.ts';

/** Records are rewritten only when a time has moved this far. */
const REWRITE_SECS = 900;
const MAX_AGE_SECS = 604_800;
const ID_CHARS = 16;
/** Clocks differ a little. */
const CLOCK_TOLERANCE_SECS = 5;

type TagFilterKey = `#${string}`;

interface BootTag {
  readonly tag: TagFilterKey;
  readonly prefix: string;
}

const BOOT_TAGS: readonly (BootTag & { readonly kinds: readonly number[] })[] = [
  { tag: '#E', prefix: 'c:', kinds: [GIT_COMMENT_KIND] },
  { tag: '#e', prefix: 's:', kinds: GIT_STATUS_KINDS },
  { tag: '#a', prefix: 'a:', kinds: GIT_CI_KINDS },
];

/** The tag by which a filter names threads or repositories; undefined for any other filter. */
export function bootTagOf(filter: NostrFilter): BootTag | undefined {
  const kinds = new Set(filter.kinds);
  return BOOT_TAGS.find(
    (row) => filter[row.tag] && kinds.size === row.kinds.length && row.kinds.every((kind) => kinds.has(kind)),
  );
}

export const isBootFilter = (filter: NostrFilter): boolean => filter.since !== undefined && !!bootTagOf(filter);

/** Drops times that were recorded while the clock ran ahead. */
export const withoutAhead = (record: BootRecord | undefined, nowSecs: number): BootRecord | undefined =>
  record &&
  Object.fromEntries(Object.entries(record).filter(([secs]) => Number(secs) <= nowSecs + CLOCK_TOLERANCE_SECS));

/** By tag key, up to when everything has been read, in Unix seconds. */
export function readBootRecord(record: BootRecord | undefined): Map<string, number> {
  const times = new Map<string, number>();
  for (const [text, keys] of Object.entries(record ?? {})) {
    const secs = Number(text);
    if (!Number.isFinite(secs) || !Array.isArray(keys)) continue;
    for (const key of keys) times.set(key, Math.max(secs, times.get(key) ?? 0));
  }
  return times;
}

/** Whether both the comments and the statuses of a ticket have been read. */
export function bootCovered(times: ReadonlyMap<string, number>, eventId: string): boolean {
  const id = eventId.slice(0, ID_CHARS);
  return times.has(`c:${id}`) && times.has(`s:${id}`);
}

/**
 * Splits the filters: what is missing in the record is requested from the beginning, the rest only from when it was
 * last read.
 */
export function splitBootFilters(
  filters: readonly NostrFilter[],
  record: BootRecord | undefined,
  overlapSecs: number,
): NostrFilter[] {
  const times = readBootRecord(record);
  return filters.flatMap((filter) => {
    const boot = isBootFilter(filter) ? bootTagOf(filter) : undefined;
    if (!boot) return [filter];
    const values = filter[boot.tag] ?? [];
    const readSecs = (value: string) => times.get(tagKeyOf(boot, value));
    const known = values.filter((value) => readSecs(value) !== undefined);
    const unknown = values.filter((value) => readSecs(value) === undefined);
    const oldest = Math.min(...known.map((value) => readSecs(value) ?? 0));
    return [
      ...(unknown.length > 0 ? [{ ...filter, [boot.tag]: unknown }] : []),
      ...(known.length > 0
        ? [{ ...filter, [boot.tag]: known, since: Math.max(filter.since ?? 0, oldest - overlapSecs) }]
        : []),
    ];
  });
}

/**
 * The record after a round that began at `roundSecs` and has read all of these filters; undefined when it needn't
 * change.
 */
export function bootRecordAfterRound(
  record: BootRecord | undefined,
  bootFilters: readonly NostrFilter[],
  roundSecs: number,
  nowSecs: number,
  threshold?: number,
): BootRecord | undefined {
  const tagKeys = bootFilters.flatMap((filter) => {
    const boot = bootTagOf(filter);
    return boot ? (filter[boot.tag] ?? []).map((value) => tagKeyOf(boot, value)) : [];
  });
  return updateBootRecord(record, tagKeys, roundSecs, nowSecs, threshold);
}

export function updateBootRecord(
  record: BootRecord | undefined,
  tagKeys: readonly string[],
  roundSecs: number,
  nowSecs: number,
  threshold = REWRITE_SECS,
): BootRecord | undefined {
  if (tagKeys.length === 0) return undefined;
  const before = readBootRecord(record);
  const read = new Set(tagKeys);
  const isForgotten = ([key, secs]: [string, number]) => !read.has(key) && secs < nowSecs - MAX_AGE_SECS;
  const hasMoved = (key: string) => (before.get(key) ?? -Infinity) <= roundSecs - Math.max(threshold, 1);
  if (![...read].some(hasMoved) && ![...before].some(isForgotten)) return undefined;

  const after = new Map([...before].filter((entry) => !isForgotten(entry)));
  for (const key of read) after.set(key, Math.max(before.get(key) ?? 0, roundSecs));
  const next: Record<string, string[]> = {};
  for (const [key, secs] of after) (next[secs] ??= []).push(key);
  return next;
}

/** Events are identified by the beginning of their id, repositories by their whole address. */
const tagKeyOf = ({ tag, prefix }: BootTag, value: string): string =>
  prefix + (tag === '#a' ? value : value.slice(0, ID_CHARS));
