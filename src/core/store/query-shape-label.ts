import type { NostrFilter } from '../contracts/events.ts';

const SHOWN = 3;

/** Describes a query without its values, so that similar queries are measured together. */
export function queryShapeLabel(filters: readonly NostrFilter[]): string {
  const shapes = [...new Set(filters.map(filterShape))].sort();
  const more = shapes.length - SHOWN;
  return shapes.slice(0, SHOWN).join(' | ') + (more > 0 ? ` | +${more} more` : '');
}

function filterShape(filter: NostrFilter): string {
  const { kinds, ids, authors, search, since, until, limit } = filter;
  const parts = [
    kinds && `k${[...kinds].sort((a, b) => a - b).join(',')}`,
    ids && `ids×${ids.length}`,
    authors && `authors×${authors.length}`,
    ...Object.keys(filter).filter((key) => key.startsWith('#')),
    search && 'search',
    (since ?? until) !== undefined && 'time',
    limit === undefined ? 'NO-LIMIT' : `limit${limit}`,
  ];
  return parts.filter(Boolean).join('+');
}
