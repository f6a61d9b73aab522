/**
 * The text without the sentence's punctuation at its end. (A regular expression with `$` is slow on long runs of it.)
 */
export function withoutTrailing(text: string, marks: string): string {
  let end = text.length;
  while (end > 0 && marks.includes(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}
