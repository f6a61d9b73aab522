// Filters as text, for logs and for recognising equal requests.
import type { NostrFilter } from '../contracts/events.ts';
import { signatureOf } from './coalescing-key.ts';

function describeFilter(filter: NostrFilter): string {
  const tags = Object.entries(filter).filter(([key]) => key.startsWith('#'));
  const parts = [
    filter.kinds && `kinds[${filter.kinds.join(',')}]`,
    filter.ids && `ids×${filter.ids.length}`,
    filter.authors && `authors×${filter.authors.length}`,
    ...tags.map(([key, values]) => `${key}×${Array.isArray(values) ? values.length : '?'}`),
    typeof filter.limit === 'number' && `limit${filter.limit}`,
    filter.since && `since${filter.since}`,
    filter.until && `until${filter.until}`,
    filter.search !== undefined && `search=${filter.search}`,
  ];
  return parts.filter(Boolean).join(' ') || '{}';
}

export const describeFilters = (filters: readonly NostrFilter[]): string => filters.map(describeFilter).join('  |  ');

/** Equal for equal requests. The order of keys and relays doesn't matter. */
export const reqSignature = (relays: readonly string[], filters: readonly NostrFilter[]): string =>
  signatureOf(relays, filters, (value) => value);
