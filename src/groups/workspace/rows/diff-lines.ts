export type DiffTone = 'added' | 'removed' | 'hunk';

/** Nothing for a line that is the same before and after. */
export function diffToneOf(line: string): DiffTone | undefined {
  if (line.startsWith('+') && !line.startsWith('+++')) return 'added';
  if (line.startsWith('-') && !line.startsWith('---')) return 'removed';
  return /^(@@|diff )/.test(line) ? 'hunk' : undefined;
}

/** The end of the last line begins no other one. */
export const diffLinesOf = (diff: string): string[] => diff.replace(/\r?\n$/, '').split(/\r?\n/);
