/**
 * Where `pattern` (global) matches next, the length of the text when nowhere. Asked with rising positions it reads the
 * text once however often it is asked, which keeps a parser linear in texts made to slow it down.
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
