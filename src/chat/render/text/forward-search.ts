/**
 * Returns a function that finds the next match of `pattern` (global) at or after a position, or the text's length if
 * there is none. With ascending positions the text is searched only once in total, which keeps parsers linear for
 * malicious texts.
 */
export function forwardSearch(text: string, pattern: RegExp): (from: number) => number {
  let found = -1;
  return (from) => {
    if (found < from) {
      pattern.lastIndex = from;
      found = pattern.exec(text)?.index ?? text.length;
    }
    return found;
  };
}
