/*
 * Collects each author's terse messages, keeps authors who post them densely, then drops words
 * that others use too. What remains goes to the shared window check, which adds rows to the
 * screening's flagged set.
 */
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { flagWindows } from './flag-copies.ts';
import { messageShapeOf } from './flood-shape.ts';
import { groupByAuthor, msAt, type Screening } from './screening.ts';

const WINDOW_MS = 3_600_000;
const MIN_ROWS = 12;

/** Detects random characters, or single made-up words, a dozen times per hour. */
export function flagGibberishRuns(screening: Screening): void {
  const { rows, self } = screening;
  const terse = rows.filter((row) => {
    const { isGibberish, words } = messageShapeOf(row);
    return row.author !== self && (isGibberish || words.length === 1);
  });
  const runs = [...groupByAuthor(terse)].filter(([, authorRows]) =>
    authorRows.some(({ ms }, place) => msAt(authorRows, place + MIN_ROWS - 1) - ms <= WINDOW_MS),
  );
  if (runs.length === 0) return;

  const speakers = soleSpeakers(rows);
  // With a single author, every word would be theirs alone and ordinary short replies would count
  // as made up, so only gibberish counts then.
  const isAlone = rows.every(({ author }) => author === rows[0]?.author);
  for (const [author, authorRows] of runs) {
    const senseless = authorRows.filter((row) => {
      const { isGibberish, words } = messageShapeOf(row);
      return isGibberish || (!isAlone && speakers.get(words[0] ?? '') === author);
    });
    // Counts again, since the filter may have thinned the run: 12 terse rows with 2 shared words
    // leave 10, and nothing is flagged.
    flagWindows(screening, senseless, WINDOW_MS, MIN_ROWS, () => true);
  }
}

/** By word, its author, or 'several' if more than one person uses it. */
function soleSpeakers(rows: Screening['rows']): Map<string, Pubkey | 'several'> {
  const speakers = new Map<string, Pubkey | 'several'>();
  // Includes the user's own rows and full sentences, so one use by anybody else clears a word.
  for (const row of rows) {
    for (const word of messageShapeOf(row).words) {
      const speaker = speakers.get(word);
      if (speaker === undefined) speakers.set(word, row.author);
      else if (speaker !== row.author) speakers.set(word, 'several');
    }
  }
  return speakers;
}
