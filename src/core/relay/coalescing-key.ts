import type { NostrFilter } from '../contracts/events.ts';

/** Like `reqSignature`, but the order of values in a list doesn't matter either. */
export const coalescingKey = (relays: readonly string[], filters: readonly NostrFilter[]): string =>
  signatureOf(relays, filters, (value) =>
    Array.isArray(value) ? value.toSorted((a, b) => (String(a) < String(b) ? -1 : 1)) : value,
  );

export function signatureOf(
  relays: readonly string[],
  filters: readonly NostrFilter[],
  normalize: (value: unknown) => unknown,
): string {
  const texts = filters.map((filter) =>
    JSON.stringify(
      Object.entries(filter)
        .toSorted(([a], [b]) => (a < b ? -1 : 1))
        .map(([key, value]) => [key, normalize(value)]),
    ),
  );
  return `${relays.toSorted().join(',')}|${texts.join('|')}`;
}
