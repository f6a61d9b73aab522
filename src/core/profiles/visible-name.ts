// Removes invisible characters from names. Users whose names differ only in these would look the same.

/**
 * Characters that are invisible by themselves: direction marks, fillers, joiners, control characters and the blank
 * Braille pattern.
 */
const INVISIBLE = /[\p{Default_Ignorable_Code_Point}\p{Cc}\ufff9-\ufffb\u2800]/u;
const ZERO_WIDTH_JOINER = '\u200d';
const ZERO_WIDTH_NON_JOINER = '\u200c';
const EMOJI_STYLE = '\ufe0f';
const KEYCAP = '\u20e3';

const EMOJI = /[\p{Extended_Pictographic}\p{Emoji_Modifier}]/u;
/** Scripts in which a joiner changes the adjacent letters. */
const JOINING_SCRIPT =
  /[\p{Script=Arabic}\p{Script=Syriac}\p{Script=Mongolian}\p{Script=Devanagari}\p{Script=Bengali}\p{Script=Gurmukhi}\p{Script=Gujarati}\p{Script=Oriya}\p{Script=Tamil}\p{Script=Telugu}\p{Script=Kannada}\p{Script=Malayalam}\p{Script=Sinhala}\p{Script=Khmer}\p{Script=Myanmar}]/u;
/** Arabic letters that never connect to the next one, so a non-joiner after them has no effect. */
const ENDS_JOIN = /[\u0621-\u0625\u0627\u062f-\u0632\u0648\u0671-\u0677\u0688-\u0699\u06c0-\u06cb\u06cf\u06d2-\u06d5]/;
const MONGOLIAN_FORM = /[\u180b-\u180d\u180f]/;
const FLAG = /\u{1f3f4}/u;
const FLAG_LETTER = /[\u{e0030}-\u{e0039}\u{e0061}-\u{e007a}\u{e007f}]/u;

/** Names are shown with every message and in every list, and their authors can make them as long as they like. */
const MAX_LENGTH = 256;

/** Keeps joiners that hold an emoji together or shape letters. */
export function visibleName(fullName: string): string {
  const name = fullName.slice(0, MAX_LENGTH);
  if (!INVISIBLE.test(name)) return name.trim();
  const characters = Array.from(name);
  const kept: string[] = [];
  for (const [index, character] of characters.entries()) {
    const [before = '', after = ''] = [kept.at(-1), characters[index + 1]];
    if (!INVISIBLE.test(character) || isSeen(character, before, after)) kept.push(character);
  }
  return kept.join('').trim();
}

function isSeen(character: string, before: string, after: string): boolean {
  if (character === EMOJI_STYLE) return EMOJI.test(before) || after === KEYCAP;
  if (character === ZERO_WIDTH_JOINER) {
    return JOINING_SCRIPT.test(before) || ((EMOJI.test(before) || before === EMOJI_STYLE) && EMOJI.test(after));
  }
  if (character === ZERO_WIDTH_NON_JOINER) {
    return JOINING_SCRIPT.test(before) && !ENDS_JOIN.test(before) && JOINING_SCRIPT.test(after);
  }
  if (MONGOLIAN_FORM.test(character)) return /\p{Script=Mongolian}/u.test(before);
  return FLAG_LETTER.test(character) && (FLAG.test(before) || FLAG_LETTER.test(before));
}
