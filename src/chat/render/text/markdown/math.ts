import { forwardSearch } from '../forward-search.ts';
import { ADDRESS_END, addressSlashes } from '../link-spans.ts';
import { isEscaped } from './is-escaped.ts';

export type MathPiece =
  | { readonly type: 'text'; readonly value: string }
  | { readonly type: 'math'; readonly latex: string; readonly raw: string; readonly display: boolean };

/** The remaining budget for formulas in a message, because rendering them is slow. */
export interface MathBudget {
  count: number;
  chars: number;
}

export const MAX_FORMULA_LENGTH = 2048;
export const MAX_FORMULAS = 32;
export const newMathBudget = (): MathBudget => ({ count: MAX_FORMULAS, chars: 8192 });

const ANY_ADDRESS = addressSlashes('[a-z][a-z0-9+.-]{0,24}');

/** Deducts a formula from the budget. Returns false without deducting anything if it exceeds the budget. */
export function consumeMathBudget(latex: string, budget: MathBudget): boolean {
  if (latex.length > Math.min(MAX_FORMULA_LENGTH, budget.chars) || budget.count === 0 || !latex.trim()) return false;
  budget.count--;
  budget.chars -= latex.length;
  return true;
}

export function splitMath(text: string, budget: MathBudget = newMathBudget()): MathPiece[] {
  if (!text.includes('$')) return text ? [{ type: 'text', value: text }] : [];
  const pieces: MathPiece[] = [];
  const addressEndAt = findAddresses(text);
  let textStart = 0;
  for (let at = text.indexOf('$'); at >= 0; at = text.indexOf('$', at)) {
    const addressEnd = addressEndAt(at);
    const formula = addressEnd ? undefined : readFormula(text, at);
    if (!formula || !consumeMathBudget(formula.latex, budget)) {
      at = addressEnd ?? at + 1;
      continue;
    }
    if (at > textStart) pieces.push({ type: 'text', value: text.slice(textStart, at) });
    pieces.push({ type: 'math', ...formula });
    at = textStart = at + formula.raw.length;
  }
  if (textStart < text.length) pieces.push({ type: 'text', value: text.slice(textStart) });
  return pieces;
}

interface Formula {
  readonly latex: string;
  /** Including the dollar signs. */
  readonly raw: string;
  readonly display: boolean;
}

/** The formula that starts at a dollar sign. The conditions exclude prices and upper-case variable names. */
function readFormula(text: string, at: number): Formula | undefined {
  if (text[at - 1] === '$' || isEscaped(text, at)) return undefined;
  const display = text[at + 1] === '$';
  if (!display && (!/\S/.test(text.charAt(at + 1)) || followsWord(text, at))) return undefined;
  const start = at + (display ? 2 : 1);
  const end = findCloser(text, start, display);
  if (end < 0) return undefined;
  if (!display && (/\s/.test(text.charAt(end - 1)) || /[\d$]/.test(text.charAt(end + 1)))) return undefined;
  return { latex: text.slice(start, end), raw: text.slice(at, end + start - at), display };
}

function findCloser(text: string, start: number, display: boolean): number {
  const limit = Math.min(text.length - 1, start + MAX_FORMULA_LENGTH);
  for (let at = start; at <= limit; at++) {
    const character = text[at];
    if (character === '\\') at++;
    else if (character === '\n' && !display) return -1;
    else if (character === '$' && (!display || text[at + 1] === '$')) return at;
  }
  return -1;
}

const followsWord = (text: string, at: number): boolean => /[\p{L}\p{N}]$/u.test(text.slice(Math.max(0, at - 2), at));

/** Returns a function that gives the end of the address containing a position. Positions must be ascending. */
function findAddresses(text: string): (at: number) => number | undefined {
  const endFrom = forwardSearch(text, ADDRESS_END);
  let start = 0;
  let end = 0;
  return (at) => {
    while (end <= at) {
      ANY_ADDRESS.lastIndex = end;
      const slash = ANY_ADDRESS.exec(text);
      if (!slash) {
        start = end = Infinity;
        break;
      }
      start = slash.index - (slash[1] === undefined ? (slash[2] ?? '').length : slash[1].length + 1);
      end = endFrom(ANY_ADDRESS.lastIndex);
    }
    return start <= at ? end : undefined;
  };
}
