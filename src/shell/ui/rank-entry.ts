import { plainLetters } from '#src/core/plain-letters.ts';

/**
 * How well a menu entry matches the typed text: from 1 down to 0, which hides it. Each word must occur literally,
 * because scattered letters would match any long text and every id. Quotation marks are ignored, as in message search,
 * whose results are shown in such a menu.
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
