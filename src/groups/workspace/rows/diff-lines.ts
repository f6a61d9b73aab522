export type DiffTone = 'added' | 'removed' | 'hunk';

/** Undefined for an unchanged line. */
export function diffToneOf(line: string): DiffTone | undefined {
  if (line.startsWith('+') && !line.startsWith('+++')) return 'added';
  if (line.startsWith('-') && !line.startsWith('---')) return 'removed';
  return /^(@@|diff )/.test(line) ? 'hunk' : undefined;
}

/** A line break at the end doesn't start another line. */
export const diffLinesOf = (diff: string): string[] => diff.replace(/\r?\n$/, '').split(/\r?\n/);
