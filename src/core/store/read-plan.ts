// Determines which index can answer a filter. The last part of every index key is the time, so ranges are read from
// their newest end.
import type { CompiledFilter } from './compiled-filter.ts';
import { BY_AUTHOR, BY_KIND, BY_TAG, BY_TIME, isIndexedTag, TERM_TAG } from './event-layout.ts';

type Prefix = readonly (string | number)[];

/** A way to find all events that match a filter, and possibly others. */
export interface Source {
  readonly index: typeof BY_TAG | typeof BY_AUTHOR | typeof BY_KIND | typeof BY_TIME;
  /** The parts of the index key before the time. Each prefix is one range. */
  readonly prefixes: readonly Prefix[];
  /** The prefixes only contain authors, so the kinds are still between them and the time. */
  readonly lacksKinds?: boolean;
}

/** With more ranges than this, one longer range is faster. */
const MAX_AUTHOR_RANGES = 1000;

/** Probably best first; never empty. Filters with ids don't need a source. */
export function sourcesOf({ authors, kinds, tags, search }: CompiledFilter): readonly [Source, ...Source[]] {
  const sources: Source[] = search.terms.slice(0, 1).map((term) => ({ index: BY_TAG, prefixes: [[TERM_TAG, term]] }));
  for (const { name, values } of tags) {
    const texts = [...values];
    if (texts.every((value) => isIndexedTag(name, value))) {
      sources.push({ index: BY_TAG, prefixes: texts.map((value) => [name, value]) });
    }
  }
  if (authors && kinds && authors.length * kinds.length <= MAX_AUTHOR_RANGES) {
    sources.push({ index: BY_AUTHOR, prefixes: authors.flatMap((author) => kinds.map((kind) => [author, kind])) });
  } else if (kinds) {
    sources.push({ index: BY_KIND, prefixes: kinds.map((kind) => [kind]) });
  } else if (authors) {
    sources.push({ index: BY_AUTHOR, prefixes: authors.map((author) => [author]), lacksKinds: true });
  }
  const [first = { index: BY_TIME, prefixes: [[]] }, ...others] = sources;
  return [first, ...others];
}

/**
 * The only source whose entries are exactly the matching events, without duplicates; undefined when rows have to be
 * read.
 */
export function exactSource(filter: CompiledFilter): Source | undefined {
  const { ids, authors, kinds, tags, search, limit } = filter;
  const { required, negated, terms } = search;
  if (ids || limit !== Infinity || required.length + negated.length + terms.length > 0) return undefined;
  const [source, other] = sourcesOf(filter);
  if (other) return undefined;
  const covered =
    source.index === BY_TAG
      ? tags.length === 1 && source.prefixes.length === 1
      : tags.length === 0 && !source.lacksKinds && (source.index === BY_AUTHOR || !(authors && kinds));
  return covered ? source : undefined;
}

export function timeRange(prefix: Prefix, since: number, until: number): IDBKeyRange {
  return prefix.length > 0
    ? IDBKeyRange.bound([...prefix, since], [...prefix, until])
    : IDBKeyRange.bound(since, until);
}
