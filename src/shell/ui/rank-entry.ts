import { plainLetters } from '#src/core/plain-letters.ts';

/**
 * How well an entry of a menu fits what was typed: from 1 to 0, which hides it. Each word has to stand in it as it was
 * typed: letters that only come in the right order are found in any long text, and in every id. Quotation marks mean
 * nothing, as in the search for messages, whose answers stand in such a menu.
 */
export function rankEntry(entry: string, typed: string): number {
  const text = plainLetters(entry);
  const places = plainLetters(typed)
    .replaceAll('"', '')
    .split(/\s+/)
    .map((word) => text.indexOf(word));
  if (places.includes(-1)) return 0;
  return places.every((at) => !/[\p{L}\p{N}]/u.test(text.charAt(at - 1))) ? 1 : 0.5;
}
