import { stripUrlTrackingParams } from '#src/core/urls/tracking-params.ts';
import { isInlineToken } from './is-inline-token.ts';
import { splitInlineCode } from './markdown/inline-code.ts';
import { parseMarkdownLinks, type LinkPiece } from './markdown/markdown-links.ts';
import { consumeMathBudget, splitMath } from './markdown/math.ts';
import type { ListBlock, MarkdownBlock, ParagraphBlock } from './markdown/types.ts';
import type { Tokenization } from './tokenization.ts';
import { tokenizeInline } from './tokenize-inline.ts';
import { trimAroundBlocks } from './trim-around-blocks.ts';
import type { ListToken, MessageToken } from './types.ts';

/** A paragraph without any of these characters is plain text. */
const MAY_HOLD_TOKENS = /[`[$/#:1]|cashu/i;

export function tokenizeBlocks(blocks: readonly MarkdownBlock[], state: Tokenization): MessageToken[] {
  const tokens: MessageToken[] = [];
  for (const block of blocks) {
    state.budget.pieces--;
    if (block.type !== 'text') tokens.push(tokenizeBlock(block, state));
    else for (const token of tokenizeParagraph(block.text, state)) tokens.push(token);
  }
  return tokens;
}

function tokenizeBlock(block: Exclude<MarkdownBlock, ParagraphBlock>, state: Tokenization): MessageToken {
  const tokenize = (text: string) => tokenizeParagraph(text, state);
  switch (block.type) {
    case 'code':
      return { type: 'code-block', code: block.code, lang: block.lang };
    case 'math':
      return consumeMathBudget(block.latex, state.mathBudget)
        ? { type: 'math', latex: block.latex, raw: block.raw, display: true }
        : { type: 'text', value: block.raw };
    case 'quote':
      return { type: 'quote', tokens: trimAroundBlocks(tokenizeBlocks(block.blocks, state), true) };
    case 'heading':
      return { type: 'heading', level: block.level, tokens: tokenize(block.text) };
    case 'subtext':
      return { type: 'subtext', tokens: tokenize(block.text) };
    case 'list':
      return tokenizeList(block, state);
    case 'table':
      return {
        type: 'table',
        align: block.align,
        header: block.header.map(tokenize),
        rows: block.rows.map((row) => row.map(tokenize)),
      };
    case 'rule':
      return { type: 'rule' };
  }
}

function tokenizeList({ ordered, start, items, children }: ListBlock, state: Tokenization): ListToken {
  state.budget.pieces -= items.length;
  return {
    type: 'list',
    ordered,
    start,
    items: items.map((item) => tokenizeParagraph(item, state)),
    ...(children && { children: children.map((list) => list && tokenizeList(list, state)) }),
  };
}

function tokenizeParagraph(text: string, state: Tokenization): MessageToken[] {
  if (!MAY_HOLD_TOKENS.test(text)) return text ? [{ type: 'text', value: text }] : [];
  const parts = splitParagraph(text, state);
  const tokens: MessageToken[] = [];
  for (let index = 0; index < parts.length; index++) {
    const part = parts[index] ?? '';
    if (typeof part === 'string') {
      for (const token of tokenizeInline(part, state, continuesLine(parts[index + 1]))) tokens.push(token);
    } else {
      state.budget.pieces--;
      tokens.push(part);
    }
  }
  return tokens;
}

/** A finished token, or text that still has to be searched. */
type Part = string | MessageToken;

function splitParagraph(text: string, state: Tokenization): Part[] {
  const parts: Part[] = [];
  for (const { code, value } of splitInlineCode(text)) {
    if (code) parts.push({ type: 'inline-code', code: value });
    else for (const piece of parseMarkdownLinks(value)) addLinkPiece(parts, piece, state);
  }
  return parts;
}

function addLinkPiece(parts: Part[], piece: LinkPiece, state: Tokenization): void {
  switch (piece.type) {
    case 'text':
      for (const part of splitMath(piece.value, state.mathBudget)) parts.push(part.type === 'text' ? part.value : part);
      break;
    case 'link':
      parts.push({ type: 'md-link', text: piece.text, url: cleaned(piece.url, state) });
      break;
    case 'spoof':
      parts.push({ type: 'text', value: '[' });
      for (const token of tokenizeInline(piece.text, state)) parts.push(asLink(token));
      parts.push({ type: 'text', value: '](' }, { type: 'inline-link', url: cleaned(piece.url, state) });
      parts.push({ type: 'text', value: ')' });
  }
}

const cleaned = (url: string, { stripTracking }: Tokenization): string =>
  stripTracking ? stripUrlTrackingParams(url) : url;

/** Links with a deceptive text get no preview. */
const asLink = (token: MessageToken): MessageToken =>
  'url' in token && token.url && !isInlineToken(token) ? { type: 'inline-link', url: token.url } : token;

const continuesLine = (next: Part | undefined): boolean =>
  next !== undefined && !(typeof next === 'string' && /^[^\S\n]*(?:\n|$)/.test(next));
