// The search syntax for stored events: words, -negated words, "quoted words", namespace:value terms, and
// distinct:namespace, which returns only the newest event of each value.

export interface SearchQuery {
  readonly required: readonly string[];
  readonly negated: readonly string[];
  readonly terms: readonly string[];
  readonly distinct?: string;
  /** The text asks for something that no event can match. */
  readonly neverMatch: boolean;
}

const TOKEN = /"([^"]*)"|[^\s"]+/g;
const TERM = /^([^:]+):(.+)$/;

export function parseSearch(text: string): SearchQuery {
  const required: string[] = [];
  const negated: string[] = [];
  const terms: string[] = [];
  const distinct: string[] = [];
  for (const [token, quoted] of text.matchAll(TOKEN)) {
    if (quoted !== undefined) {
      if (quoted) required.push(quoted.toLowerCase());
      continue;
    }
    const [, key, value = ''] = TERM.exec(token) ?? [];
    if (key === 'distinct' || token === 'distinct:') distinct.push(value.replace(/:$/, ''));
    else if (key) terms.push(token);
    else if (!token.startsWith('-')) required.push(token.toLowerCase());
    else if (token !== '-') negated.push(token.slice(1).toLowerCase());
  }
  const [namespace] = distinct;
  const badDistinct = distinct.length > 1 || namespace === '' || namespace?.includes(':') === true;
  const says = required.length + negated.length + terms.length + distinct.length > 0;
  return { required, negated, terms, distinct: namespace, neverMatch: badDistinct || (text.trim() !== '' && !says) };
}

/** Searches for the words as the user typed them: none is interpreted as a term or a negation. */
export const quoteSearchWords = (text: string): string =>
  text
    .split(/\s+/)
    .map((word) => word.replaceAll('"', '').replace(/^-+/, ''))
    .filter(Boolean)
    .map((word) => `"${word}"`)
    .join(' ');
