import { escapePattern } from './escape-pattern.ts';

/** The form in which a muted word is stored and compared. */
export const normalizeMutedWord = (text: string): string => text.normalize('NFKC').trim().replace(/\s+/g, ' ');

/** Tells whether a text holds one of the words, whole and in any case; nothing when the list names none. */
export function buildMutedWordMatcher(words: readonly string[]): ((text: string) => boolean) | undefined {
  const alternatives = new Set(words.map(normalizeMutedWord).filter(Boolean));
  if (alternatives.size === 0) return undefined;
  const pattern = new RegExp([...alternatives].map(wholeWord).join('|'), 'iu');
  return (text) => pattern.test(text.normalize('NFKC'));
}

/** A word that ends in a sign, as "wow!!" does, may have letters behind it. */
function wholeWord(word: string): string {
  const escaped = escapePattern(word).replaceAll(' ', String.raw`\s+`);
  const before = isWordCharacter(word.charAt(0)) ? String.raw`(?<![\p{L}\p{N}_])` : '';
  const after = isWordCharacter(word.charAt(word.length - 1)) ? String.raw`(?![\p{L}\p{N}_])` : '';
  return before + escaped + after;
}

const isWordCharacter = (character: string): boolean => /[\p{L}\p{N}_]/u.test(character);
