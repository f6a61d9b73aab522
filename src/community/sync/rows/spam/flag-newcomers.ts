// Detects crowds of previously unknown accounts, even if their messages differ.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { groupByAuthor, lowerBoundByMs, msAt, type ScreenedRow, type Screening, slideWindow } from './screening.ts';

const BURST_WINDOW_MS = 120_000;
const MIN_BURST_ARRIVALS = 6;
const MIN_BURST_ROWS = 8;

const MAX_ARRIVAL_GAP_MS = 600_000;
const MIN_WAVE_AUTHORS = 3;
/** This many newcomers count as a wave at any pace. */
const MANY_WAVE_AUTHORS = 8;

const MAX_STRETCH_GAP_MS = 3_600_000;
const MIN_STRETCH_ROWS = 24;
const MIN_STRETCH_SHARE = 0.75;
const MIN_ROWS_PER_MINUTE = 10;
const MIN_ROWS_OF_AUTHOR = 3;

/** How long others must have been here before. In a new channel, everyone is a newcomer. */
const ESTABLISHED_LEAD_MS = 600_000;

/** An author other than the user. */
export interface Visitor {
  readonly rows: ScreenedRow[];
  readonly firstSeenMs: number;
  readonly firstPlace: number;
  lastPlace: number;
}

export function visitorsOf({ rows, self, firstSeen }: Screening): Map<Pubkey, Visitor> {
  const visitors = new Map<Pubkey, Visitor>();
  rows.forEach((row, place) => {
    const visitor = visitors.get(row.author);
    if (visitor) {
      visitor.rows.push(row);
      visitor.lastPlace = place;
    } else if (row.author !== self) {
      const firstSeenMs = firstSeen.get(row.author) ?? row.ms;
      visitors.set(row.author, { rows: [row], firstSeenMs, firstPlace: place, lastPlace: place });
    }
  });
  return visitors;
}

const byArrival = (visitors: Iterable<Visitor>): Visitor[] =>
  [...visitors].sort((a, b) => a.firstSeenMs - b.firstSeenMs);

/** Flags many accounts that arrive, write and disappear within two minutes. */
export function flagNewAuthorBursts({ rows, flagged }: Screening, visitors: ReadonlyMap<Pubkey, Visitor>): void {
  const firstPlaces = [...visitors.values()].map(({ firstPlace }) => firstPlace);
  const arrivals = byArrival(visitors.values());
  let [begun, left, gone] = [0, 0, 0];
  // Authors whose entire activity is within the window, and their number of messages.
  const passing = new Set<Visitor>();
  let passingRows = 0;
  let unflagged: Visitor[] = [];

  slideWindow(rows, BURST_WINDOW_MS, (start, end) => {
    while ((firstPlaces[begun] ?? Infinity) <= end) begun++;
    while ((firstPlaces[left] ?? Infinity) < start) left++;
    const startMs = msAt(rows, start);
    for (let next = arrivals[gone]; next && next.firstSeenMs < startMs; next = arrivals[++gone]) {
      if (passing.delete(next)) passingRows -= next.rows.length;
    }
    const visitor = rows[end] && visitors.get(rows[end].author);
    if (visitor?.lastPlace === end && visitor.firstSeenMs >= startMs) {
      passing.add(visitor);
      passingRows += visitor.rows.length;
      unflagged.push(visitor);
    }
    // At the start of the loaded messages, everyone seems to have just arrived.
    if (start === 0 || begun - left < MIN_BURST_ARRIVALS || passingRows < MIN_BURST_ROWS) return;
    flagRows(
      flagged,
      unflagged.filter((one) => passing.has(one)).flatMap((one) => one.rows),
    );
    unflagged = [];
  });
}

/** Flags accounts that arrive in quick succession and then dominate the channel. */
export function flagArrivalWaves(
  { rows, firstSeen, flagged }: Screening,
  visitors: ReadonlyMap<Pubkey, Visitor>,
  establishedSinceMs = Infinity,
): void {
  const earliestMs = [...firstSeen.values()].reduce((earliest, ms) => Math.min(earliest, ms), establishedSinceMs);
  for (const wave of arrivalChains(byArrival(visitors.values()))) {
    const [first] = wave;
    if (!first || wave.length < MIN_WAVE_AUTHORS || earliestMs > first.firstSeenMs - ESTABLISHED_LEAD_MS) continue;
    const written = wave.flatMap((visitor) => visitor.rows).sort((a, b) => a.ms - b.ms);
    for (const stretch of crowdedStretches(rows, written)) {
      const isCrowd =
        stretch.byAuthor.size >= MANY_WAVE_AUTHORS || (stretch.byAuthor.size >= MIN_WAVE_AUTHORS && stretch.isFast);
      if (isCrowd)
        flagRows(
          flagged,
          stretch.byBusyAuthor.flatMap(([, authorRows]) => authorRows),
        );
    }
  }
}

function arrivalChains(arrivals: readonly Visitor[]): Visitor[][] {
  const chains: Visitor[][] = [];
  for (const [index, visitor] of arrivals.entries()) {
    const previousMs = arrivals[index - 1]?.firstSeenMs ?? -Infinity;
    if (visitor.firstSeenMs - previousMs <= MAX_ARRIVAL_GAP_MS) chains.at(-1)?.push(visitor);
    else chains.push([visitor]);
  }
  return chains;
}

/** Flags newcomers who drown out an established channel. Earlier members may write as fast as they like. */
export function flagNewcomerRaids(
  { rows, self, firstSeen, flagged }: Screening,
  trusted: ReadonlySet<Pubkey>,
  establishedSinceMs = Infinity,
): void {
  const strange = rows.filter(({ author }) => author !== self && !trusted.has(author));
  for (const { startMs, isFast, byBusyAuthor } of crowdedStretches(rows, strange)) {
    const establishedMs = startMs - ESTABLISHED_LEAD_MS;
    const busy = new Set(byBusyAuthor.map(([author]) => author));
    const isEstablished =
      establishedSinceMs <= establishedMs ||
      [...firstSeen].some(([author, seenMs]) => seenMs <= establishedMs && !busy.has(author));
    if (!isFast || !isEstablished) continue;
    const newcomers = byBusyAuthor.filter(([author]) => (firstSeen.get(author) ?? Infinity) > establishedMs);
    flagRows(
      flagged,
      newcomers.flatMap(([, authorRows]) => authorRows),
    );
  }
}

interface Stretch {
  readonly startMs: number;
  readonly isFast: boolean;
  readonly byAuthor: ReadonlyMap<Pubkey, readonly ScreenedRow[]>;
  /** Authors of more than one or two lines. */
  readonly byBusyAuthor: readonly (readonly [Pubkey, readonly ScreenedRow[]])[];
}

/** Finds periods, separated by pauses of an hour, in which `some` have written many of all rows. */
function crowdedStretches(all: readonly ScreenedRow[], some: readonly ScreenedRow[]): Stretch[] {
  const stretches: Stretch[] = [];
  let start = 0;
  for (let end = 1; end <= some.length; end++) {
    if (msAt(some, end) - msAt(some, end - 1) <= MAX_STRETCH_GAP_MS) continue;
    const [startMs, endMs] = [msAt(some, start), msAt(some, end - 1)];
    const rows = some.slice(start, end);
    start = end;
    const allRows = lowerBoundByMs(all, endMs + 1) - lowerBoundByMs(all, startMs);
    if (rows.length < MIN_STRETCH_ROWS || rows.length < MIN_STRETCH_SHARE * allRows) continue;
    const byAuthor = groupByAuthor(rows);
    stretches.push({
      startMs,
      isFast: rows.length * 60_000 >= MIN_ROWS_PER_MINUTE * (endMs - startMs),
      byAuthor,
      byBusyAuthor: [...byAuthor].filter(([, authorRows]) => authorRows.length >= MIN_ROWS_OF_AUTHOR),
    });
  }
  return stretches;
}

function flagRows(flagged: Set<ScreenedRow>, rows: readonly ScreenedRow[]): void {
  for (const row of rows) flagged.add(row);
}
