// A filter prepared for testing many events.
import type { NostrFilter, Rumor } from '../contracts/events.ts';
import { parseSearch, type SearchQuery } from './search-language.ts';

export interface CompiledFilter {
  readonly ids?: readonly string[];
  readonly authors?: readonly string[];
  readonly kinds?: readonly number[];
  readonly tags: readonly { readonly name: string; readonly values: ReadonlySet<string> }[];
  readonly since: number;
  readonly until: number;
  readonly limit: number;
  readonly search: SearchQuery;
  readonly neverMatch: boolean;
  /** Tests everything except the search terms, which only the tenant knows. */
  readonly matches: (rumor: Rumor) => boolean;
  readonly matchesTerms: (terms: readonly string[]) => boolean;
}

const NO_SEARCH = parseSearch('');

export function compileFilter(filter: NostrFilter): CompiledFilter {
  const tags = Object.entries(filter).flatMap(([key, values]) =>
    key.length > 1 && key.startsWith('#') && Array.isArray(values)
      ? [{ name: key.slice(1), values: new Set<string>(values) }]
      : [],
  );
  const ids = filter.ids && [...new Set(filter.ids)].sort();
  const authors = filter.authors && [...new Set(filter.authors)].sort();
  const kinds = filter.kinds && [...new Set(filter.kinds)].sort((a, b) => a - b);
  const search = filter.search ? parseSearch(filter.search) : NO_SEARCH;
  const { since = -Infinity, until = Infinity, limit = Infinity } = filter;
  const [idSet, authorSet, kindSet] = [ids && new Set(ids), authors && new Set(authors), kinds && new Set(kinds)];

  return {
    ids,
    authors,
    kinds,
    tags,
    since,
    until,
    limit,
    search,
    neverMatch:
      search.neverMatch ||
      !(limit > 0) ||
      !(since <= until) ||
      [ids, authors, kinds].some((list) => list?.length === 0) ||
      tags.some(({ values }) => values.size === 0),
    matches: (rumor) =>
      rumor.created_at >= since &&
      rumor.created_at <= until &&
      (!kindSet || kindSet.has(rumor.kind)) &&
      (!authorSet || authorSet.has(rumor.pubkey)) &&
      (!idSet || idSet.has(rumor.id)) &&
      tags.every(({ name, values }) =>
        rumor.tags.some((tag) => tag[0] === name && tag[1] !== undefined && values.has(tag[1])),
      ) &&
      hasWords(rumor.content, search),
    matchesTerms: (terms) => search.terms.every((term) => terms.includes(term)),
  };
}

function hasWords(content: string, { required, negated }: SearchQuery): boolean {
  if (required.length === 0 && negated.length === 0) return true;
  const text = content.toLowerCase();
  return required.every((word) => text.includes(word)) && !negated.some((word) => text.includes(word));
}
