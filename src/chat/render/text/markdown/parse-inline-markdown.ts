import type { InlineToken } from '../types.ts';

/** Parses emphasis around text and around already recognised pieces such as links. */
export type InlineNode =
  | { readonly type: 'text'; readonly value: string }
  | { readonly type: 'atom'; readonly atom: InlineToken }
  | { readonly type: EmphasisType; readonly children: readonly InlineNode[] };
type EmphasisType = 'strong' | 'u' | 's' | 'spoiler' | 'em';

export type InlinePart = string | { readonly atom: InlineToken };

/** Limits nesting: thousands of levels would overflow the stack here and in the renderer. */
const MAX_DEPTH = 8;
/** Only texts designed to freeze the page have more emphasis than this. */
const MAX_EMPHASIS = 1000;

/**
 * Replaces content that emphasis markers must not affect. It is a private-use character; occurrences in the text itself
 * are protected as well.
 */
const PLACEHOLDER = '\uE000';
const LITERAL = /¯\\{1,2}_\(ツ\)_\/¯|\\[\\`*_~|#>\-+=.!()[\]]|\uE000/g;

/** In order of precedence if two match at the same position. Single markers need a word boundary before them. */
const MARKERS = [
  marker('strong', String.raw`\*\*([^]+?)\*\*(?!\*)`),
  marker('u', '__([^]+?)__(?!_)'),
  marker('s', '~~([^]+?)~~(?!~)'),
  marker('spoiler', String.raw`\|\|([^]+?)\|\|(?!\|)`),
  marker('em', String.raw`\*(?!\s)([^*\n]+?)(?<!\s)\*(?![A-Za-z0-9_*])`),
  marker('em', '_([^_\\n]+)_(?![A-Za-z0-9_])'),
];

export function parseInlineMarkdown(parts: readonly InlinePart[]): InlineNode[] {
  const protectedNodes: InlineNode[] = [];
  const text = parts
    .map((part) => {
      if (typeof part !== 'string') {
        protectedNodes.push({ type: 'atom', atom: part.atom });
        return PLACEHOLDER;
      }
      return part.replace(LITERAL, (literal) => {
        protectedNodes.push({ type: 'text', value: meaningOf(literal) });
        return PLACEHOLDER;
      });
    })
    .join('');
  const tree = parseEmphasis(text, 0, { left: MAX_EMPHASIS });
  return protectedNodes.length > 0 ? restoreInlineAtoms(tree, protectedNodes.values()) : tree;
}

interface Marker {
  readonly type: EmphasisType;
  readonly anywhere: RegExp;
  readonly here: RegExp;
}

interface Match {
  readonly type: EmphasisType;
  readonly start: number;
  readonly end: number;
  readonly content: string;
}

function marker(type: EmphasisType, pattern: string): Marker {
  const boundary = type === 'em' ? '(?<![A-Za-z0-9_])' : '';
  return { type, anywhere: new RegExp(boundary + pattern, 'g'), here: new RegExp(pattern, 'y') };
}

function parseEmphasis(text: string, depth: number, budget: { left: number }): InlineNode[] {
  if (depth === MAX_DEPTH || !/[*_~|]/.test(text)) return text ? [{ type: 'text', value: text }] : [];
  const nodes: InlineNode[] = [];
  const findFirst = emphasisFinder(text);
  let at = 0;
  for (let match = findFirst(at); match && budget.left-- > 0; match = findFirst(at)) {
    if (match.start > at) nodes.push({ type: 'text', value: text.slice(at, match.start) });
    nodes.push({ type: match.type, children: parseEmphasis(match.content, depth + 1, budget) });
    at = match.end;
  }
  if (at < text.length) nodes.push({ type: 'text', value: text.slice(at) });
  return nodes;
}

/**
 * Returns a function that finds the first emphasis at or after a position. Positions must be ascending. Each marker's
 * match is cached until the search has passed it.
 */
function emphasisFinder(text: string): (from: number) => Match | undefined {
  const matches: (Match | undefined)[] = [];
  return (from) => {
    let first: Match | undefined;
    for (const [index, { type, anywhere, here }] of MARKERS.entries()) {
      // The end of previous emphasis counts as a word boundary, whatever its last character is.
      let match = type === 'em' ? matchAt(text, from, type, here) : undefined;
      if (!match) {
        const known = matches[index];
        if (!(index in matches) || (known && known.start < from)) matches[index] = matchAt(text, from, type, anywhere);
        match = matches[index];
      }
      if (match?.content.trim() && match.start < (first?.start ?? Infinity)) first = match;
    }
    return first;
  };
}

function matchAt(text: string, from: number, type: EmphasisType, pattern: RegExp): Match | undefined {
  pattern.lastIndex = from;
  const match = pattern.exec(text);
  return match ? { type, start: match.index, end: pattern.lastIndex, content: match[1] ?? '' } : undefined;
}

/** Restores the protected content in reading order. */
function restoreInlineAtoms(nodes: readonly InlineNode[], protectedNodes: Iterator<InlineNode>): InlineNode[] {
  const restored: InlineNode[] = [];
  const add = (node: InlineNode) => {
    const last = restored.at(-1);
    if (node.type !== 'text') restored.push(node);
    else if (last?.type === 'text') restored[restored.length - 1] = { type: 'text', value: last.value + node.value };
    else if (node.value) restored.push(node);
  };
  for (const node of nodes) {
    if ('children' in node) add({ ...node, children: restoreInlineAtoms(node.children, protectedNodes) });
    if (node.type !== 'text') continue;
    for (const [index, value] of node.value.split(PLACEHOLDER).entries()) {
      const hidden = index > 0 ? protectedNodes.next() : undefined;
      if (hidden && !hidden.done) add(hidden.value);
      add({ type: 'text', value });
    }
  }
  return restored;
}

function meaningOf(literal: string): string {
  if (literal === PLACEHOLDER) return literal;
  return literal.startsWith('\\') ? literal.slice(1) : '¯\\_(ツ)_/¯';
}
