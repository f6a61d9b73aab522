/** A term of a glossary with the other forms in which it occurs. */
export interface DefinitionWords {
  readonly term: string;
  readonly forms: readonly string[];
}

/** A place in a text; `end` is the first position behind it. */
export interface DefinitionMatch {
  readonly start: number;
  readonly end: number;
}

const escapePattern = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|/]/g, String.raw`\$&`);

const WORD = String.raw`[\p{L}\p{M}\p{N}_]`;

/** Where the definition's words stand in the text as whole words, in any case. Of two that overlap the longer one counts. */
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
