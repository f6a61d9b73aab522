// Preserves the identity of unchanged rows when a list is read again, so that only changed rows render.
import { replaceEqualDeep } from '@tanstack/react-query';

/** For the `structuralSharing` option of queries that return a list of rows. */
export const structuralShareBy =
  <Row>(keyOf: (row: Row) => unknown) =>
  (previous: unknown, next: unknown): unknown => {
    if (previous === next) return previous;
    if (!Array.isArray(previous) || !Array.isArray(next)) return replaceEqualDeep(previous, next);
    const known = new Map(previous.map((row: Row) => [keyOf(row), row]));
    const rows = next.map((row: Row): Row => {
      const before = known.get(keyOf(row));
      return before === undefined ? row : replaceEqualDeep(before, row);
    });
    const isSame = rows.length === previous.length && rows.every((row, index) => row === previous[index]);
    return isSame ? previous : rows;
  };

export const shareRowsById = structuralShareBy((row: { readonly id: string }) => row.id);
export const shareRowsByRumorId = structuralShareBy((row: { readonly rumorId: string }) => row.rumorId);
