import { escapePattern } from './escape-pattern.ts';

/** The normalised form in which muted words are stored and compared. */
export const normalizeMutedWord = (text: string): string => text.normalize('NFKC').trim().replace(/\s+/g, ' ');

/**
 * Returns a function that tests whether a text contains one of the words, as a whole word and ignoring case;
 * `undefined` if there are no words.
 */
export function buildMutedWordMatcher(words: readonly string[]): ((text: string) => boolean) | undefined {
  const alternatives = new Set(words.map(normalizeMutedWord).filter(Boolean));
  if (alternatives.size === 0) return undefined;
  const pattern = new RegExp([...alternatives].map(wholeWord).join('|'), 'iu');
  return (text) => pattern.test(text.normalize('NFKC'));
}

/** Only letters and digits need a word boundary: "wow!!" may be followed by letters. */
function wholeWord(word: string): string {
  const escaped = escapePattern(word).replaceAll(' ', String.raw`\s+`);
  const before = isWordCharacter(word.charAt(0)) ? String.raw`(?<![\p{L}\p{N}_])` : '';
  const after = isWordCharacter(word.charAt(word.length - 1)) ? String.raw`(?![\p{L}\p{N}_])` : '';
  return before + escaped + after;
}

const isWordCharacter = (character: string): boolean => /[\p{L}\p{N}_]/u.test(character);
