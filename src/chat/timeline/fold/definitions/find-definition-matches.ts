/** A glossary term with its other forms. */
export interface DefinitionWords {
  readonly term: string;
  readonly forms: readonly string[];
}

/** A range in a text; `end` is exclusive. */
export interface DefinitionMatch {
  readonly start: number;
  readonly end: number;
}

const escapePattern = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`);

const WORD = String.raw`[\p{L}\p{M}\p{N}_]`;

/**
 * Finds the definition's terms in the text as whole words, ignoring case. Of overlapping matches the longer one wins.
 */
export function findDefinitionMatches(text: string, { term, forms }: DefinitionWords): DefinitionMatch[] {
  const words = [...new Set([term, ...forms].map((word) => word.trim()))].filter(Boolean);
  const accepted: DefinitionMatch[] = [];
  const taken = new Uint8Array(text.length);
  for (const word of words.sort((a, b) => b.length - a.length)) {
    const pattern = new RegExp(`(?<!${WORD})${escapePattern(word)}(?!${WORD})`, 'giu');
    for (const { index: start, 0: found } of text.matchAll(pattern)) {
      const end = start + found.length;
      if (taken.subarray(start, end).includes(1)) continue;
      taken.fill(1, start, end);
      accepted.push({ start, end });
    }
  }
  return accepted.sort((a, b) => a.start - b.start);
}
