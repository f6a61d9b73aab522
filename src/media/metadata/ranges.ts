/** Bytes of a file, without the one at `end`. */
export interface Range {
  readonly start: number;
  readonly end: number;
}

/** No picture or film has as many segments, chunks or blocks; a file made to stop the page may. */
export const MAX_PARTS = 200_000;

/** What lies between `from` and `to` and in none of the ranges, in order. */
export function gapsBetween(ranges: readonly Range[], from: number, to: number): Range[] {
  const gaps: Range[] = [];
  let at = from;
  for (const { start, end } of ranges.toSorted((a, b) => a.start - b.start)) {
    if (start >= to) break;
    if (start > at) gaps.push({ start: at, end: start });
    at = Math.max(at, end);
  }
  if (at < to) gaps.push({ start: at, end: to });
  return gaps;
}
