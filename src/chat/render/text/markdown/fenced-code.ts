import { forwardSearch } from '../forward-search.ts';

/** A fenced code block. Its range includes the fences. */
export interface Fence {
  readonly start: number;
  readonly end: number;
  readonly code: string;
  readonly lang?: string;
}

// Backticks open a block anywhere, optionally followed by a language and a line break; tildes only on their own line.
const OPENER = /```(?:([\w+-]*)\n)?|(?<![^\n])~~~([\w+-]*)\n/g;

/** All fenced blocks in reading order. Includes blocks without code, which callers show as written. */
export function findFences(text: string): Fence[] {
  if (!text.includes('```') && !text.includes('~~~')) return [];
  const nextBackticks = forwardSearch(text, /```/g);
  const nextTildes = forwardSearch(text, /(?<![^\n])~~~(?=\n|$)/g);
  const fences: Fence[] = [];
  OPENER.lastIndex = 0;
  for (let opener = OPENER.exec(text); opener; opener = OPENER.exec(text)) {
    const codeStart = OPENER.lastIndex;
    const codeEnd = (opener[0].startsWith('`') ? nextBackticks : nextTildes)(codeStart);
    if (codeEnd === text.length) {
      OPENER.lastIndex = opener.index + 1;
      continue;
    }
    const code = text.slice(codeStart, codeEnd).replace(/\n$/, '');
    const lang = opener[1] || opener[2];
    fences.push({ start: opener.index, end: codeEnd + 3, code, ...(lang && { lang }) });
    OPENER.lastIndex = codeEnd + 3;
  }
  return fences;
}
