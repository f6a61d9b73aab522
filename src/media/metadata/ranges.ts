/** A range of bytes in a file. `end` is exclusive. */
export interface Range {
  readonly start: number;
  readonly end: number;
}

/** No real image or video has so many segments, chunks or blocks, but a malicious file may. */
export const MAX_PARTS = 200_000;

/** The parts between `from` and `to` that no range contains, in order. */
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
