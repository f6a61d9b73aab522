// Which index can answer a filter. Every index ends in the time, so each range is read from its newest end.
import type { CompiledFilter } from './compiled-filter.ts';
import { BY_AUTHOR, BY_KIND, BY_TAG, BY_TIME, isIndexedTag, TERM_TAG } from './event-layout.ts';

type Prefix = readonly (string | number)[];

/** A way to find all events that a filter can match, and perhaps others. */
export interface Source {
  readonly index: typeof BY_TAG | typeof BY_AUTHOR | typeof BY_KIND | typeof BY_TIME;
  /** What stands before the time in the index, one range for each. */
  readonly prefixes: readonly Prefix[];
  /** The prefixes name authors alone: their kinds still stand between them and the time. */
  readonly lacksKinds?: boolean;
}

/** Beyond this many ranges one longer range is cheaper. */
const MAX_AUTHOR_RANGES = 1000;

/** The likely best first; never empty. A filter with ids needs none of them. */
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

/** The one source whose entries are exactly the matching events, each once; nothing when rows must be looked at. */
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
