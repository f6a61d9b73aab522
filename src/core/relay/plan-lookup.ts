// Lists look up events row by row: the event with an id, or the reaction of an author to it. Lookups that differ in
// only one value can share a request, whose events are then assigned by that value.
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RequestTurn } from '../contracts/relay.ts';
import { hasOnly, single } from './replaceable-lookup.ts';

export interface Lookup {
  /** Lookups with equal texts can share a request. */
  readonly batch: string;
  /** The value by which they differ. */
  readonly key: string;
  readonly filtersFor: (keys: readonly string[]) => NostrFilter[];
  /** The keys of the lookups that an event answers. Keys that weren't requested are ignored. */
  readonly keysOf: (event: NostrEvent) => readonly (string | undefined)[];
  /** Each lookup is answered by one event, the newest. */
  readonly wantsNewest: boolean;
  /** Errors reach the caller. Otherwise they count as an empty result. */
  readonly canFail?: boolean;
  readonly turn?: RequestTurn;
}

const FIXED_D_TAG_KINDS: ReadonlySet<number> = new Set([30_315]);
const REACTION_KIND = 7;
const REPOST_KINDS: ReadonlySet<number> = new Set([6, 16]);
const TAGGED_EVENTS_LIMIT = 50;

export function planLookup(filters: readonly NostrFilter[]): Lookup | undefined {
  const [filter] = filters;
  if (!filter) return undefined;
  return filters.length === 1 ? planSingleFilter(filter) : planSharedTarget(filters);
}

function planSingleFilter(filter: NostrFilter): Lookup | undefined {
  const { kinds = [], authors } = filter;
  const id = single(filter.ids);
  const kind = single(kinds);
  const author = single(authors);
  const target = single(filter['#e']);
  const dTag = single(filter['#d']);
  const kindsText = kinds.toSorted((a, b) => a - b).join(',');

  if (id && hasOnly(filter, 'ids', 'limit')) {
    return {
      batch: 'event',
      key: id,
      filtersFor: (ids) => [{ ids, limit: ids.length }],
      keysOf: (event) => [event.id],
      wantsNewest: true,
    };
  }
  if (author && target && hasOnly(filter, 'kinds', 'authors', '#e', 'limit')) {
    const isReaction = kind === REACTION_KIND;
    const isRepost = kinds.length > 0 && kinds.every((each) => REPOST_KINDS.has(each));
    if (!isReaction && !isRepost) return undefined;
    return {
      batch: `reaction:${author}:${kindsText}`,
      key: target,
      filtersFor: (ids) => [{ kinds, authors, '#e': ids, limit: ids.length }],
      // A reaction refers to the last event it names (NIP-25), a repost to the first (NIP-18).
      keysOf: (event) => [isReaction ? tagValues(event, 'e').at(-1) : tagValues(event, 'e')[0]],
      wantsNewest: true,
    };
  }
  if (target && kinds.length > 0 && hasOnly(filter, 'kinds', '#e', 'limit')) {
    const limit = filter.limit ?? TAGGED_EVENTS_LIMIT;
    return {
      batch: `tagged:${kindsText}:${limit}`,
      key: target,
      filtersFor: (ids) => [{ kinds, '#e': ids, limit: ids.length * limit }],
      keysOf: (event) => tagValues(event, 'e'),
      wantsNewest: false,
    };
  }
  if (kind === undefined || !author || dTag === undefined) return undefined;
  if (!hasOnly(filter, 'kinds', 'authors', '#d', 'limit')) return undefined;
  if (FIXED_D_TAG_KINDS.has(kind)) {
    return {
      batch: `address:${kind}:*:${dTag}`,
      key: author,
      filtersFor: (pubkeys) => [{ kinds, authors: pubkeys, '#d': [dTag], limit: pubkeys.length }],
      keysOf: (event) => ((tagValues(event, 'd')[0] ?? '') === dTag ? [event.pubkey] : []),
      wantsNewest: true,
      canFail: true,
      turn: 'later',
    };
  }
  // Events without a "d" tag count as having an empty one, and only the relay's answer to this single lookup shows
  // whether they match.
  if (dTag === '') return undefined;
  return {
    batch: `address:${kind}:${author}`,
    key: dTag,
    filtersFor: (dTags) => [{ kinds, authors, '#d': dTags, limit: dTags.length }],
    keysOf: (event) => [tagValues(event, 'd')[0]],
    wantsNewest: true,
  };
}

/** Several filters for one event, such as its replies and its quotes. */
function planSharedTarget(filters: readonly NostrFilter[]): Lookup | undefined {
  const targets = filters.map((filter) => {
    if (hasOnly(filter, 'kinds', '#e', 'limit')) return single(filter['#e']);
    return hasOnly(filter, 'kinds', '#q', 'limit') ? single(filter['#q']) : undefined;
  });
  const [target] = targets;
  if (!target || targets.some((each) => each !== target)) return undefined;
  return {
    batch: `around:${filters.map(({ kinds, limit, ...tags }) => JSON.stringify([kinds, limit, Object.keys(tags)])).join()}`,
    key: target,
    filtersFor: (ids) =>
      filters.map((filter) => ({
        ...filter,
        ...(filter['#e'] ? { '#e': ids } : { '#q': ids }),
        ...(filter.limit ? { limit: filter.limit * ids.length } : {}),
      })),
    keysOf: (event) => [...tagValues(event, 'e'), ...tagValues(event, 'q')],
    wantsNewest: false,
  };
}

const tagValues = (event: NostrEvent, name: string): string[] =>
  event.tags.flatMap((tag) => (tag[0] === name && tag[1] !== undefined ? [tag[1]] : []));
