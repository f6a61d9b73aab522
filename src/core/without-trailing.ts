/** The text without the marks of the sentence around it. (A pattern with `$` is slow on a long run of them.) */
export function withoutTrailing(text: string, marks: string): string {
  let end = text.length;
  while (end > 0 && marks.includes(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}
