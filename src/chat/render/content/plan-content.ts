// Arranges the tokens of a message: groups images into galleries, and limits a clipped message to its visible part.
import { isCardToken } from '#src/chat/render/text/is-card-token.ts';
import type { ListToken, MessageToken } from '#src/chat/render/text/types.ts';

const LONG_CHARS = 600;
const LONG_LINES = 9;
/** More than fits into the clipped height on any screen. */
const HEAD_WEIGHT = 2_000;
/** In characters: rendering a piece costs more than its length suggests. */
const PIECE_WEIGHT = 40;
/** Each card takes several lines. */
const CARD_WEIGHT = 250;
const isLarge = (token: MessageToken): boolean => isCardToken(token) || /^(?:file|media|image)-embed$/.test(token.type);

/** Whether a message may need clipping, because it has many lines, images, files or cards. */
export const isLongContent = (content: string, tokens: readonly MessageToken[]): boolean =>
  content.length > LONG_CHARS || countLines(content) > LONG_LINES || tokens.filter(isLarge).length > LONG_LINES;

function countLines(text: string): number {
  let lines = 1;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) lines++;
  return lines;
}

/** Groups adjacent images into galleries. Images inside other tokens are rendered as links. */
export function formGalleries(tokens: readonly MessageToken[]): readonly MessageToken[] {
  const shown: MessageToken[] = [];
  for (const token of tokens) {
    const last = shown.at(-1);
    if (token.type !== 'image-embed' || (last?.type !== 'image-embed' && last?.type !== 'image-gallery')) {
      shown.push(token);
    } else {
      const urls = last.type === 'image-gallery' ? [...last.urls, token] : [last, token];
      shown[shown.length - 1] = { type: 'image-gallery', urls };
    }
  }
  return shown;
}

/** The beginning of a long message; returns the same array if it contains everything. */
export function headOf(tokens: readonly MessageToken[]): readonly MessageToken[] {
  const budget = { left: HEAD_WEIGHT };
  const head = cutTokens(tokens, budget);
  return budget.left < 0 ? head : tokens;
}

interface Budget {
  left: number;
}

function cutTokens(tokens: readonly MessageToken[], budget: Budget): MessageToken[] {
  const head: MessageToken[] = [];
  for (const token of tokens) {
    if (budget.left < 0) break;
    head.push(cutToken(token, budget));
  }
  return head;
}

function cutToken(token: MessageToken, budget: Budget): MessageToken {
  budget.left -= isLarge(token) ? CARD_WEIGHT : PIECE_WEIGHT;
  if (token.type === 'text') return { ...token, value: cutText(token.value, budget) };
  if (token.type === 'code-block') return { ...token, code: cutText(token.code, budget) };
  if (token.type === 'list') return cutList(token, budget);
  if ('tokens' in token) return { ...token, tokens: cutTokens(token.tokens, budget) };
  if (token.type !== 'table') return token;
  const header = token.header.map((cell) => cutTokens(cell, budget));
  const rows: MessageToken[][][] = [];
  for (const row of token.rows) {
    if (budget.left < 0) break;
    rows.push(row.map((cell) => cutTokens(cell, budget)));
  }
  return { ...token, header, rows };
}

function cutList(list: ListToken, budget: Budget): ListToken {
  const items: MessageToken[][] = [];
  const children: (ListToken | undefined)[] = [];
  for (const [index, item] of list.items.entries()) {
    if (budget.left < 0) break;
    items.push(cutTokens(item, budget));
    const nested = list.children?.[index];
    children.push(nested && cutList(nested, budget));
  }
  return { ...list, items, children };
}

function cutText(text: string, budget: Budget): string {
  const room = Math.max(0, budget.left);
  budget.left -= text.length;
  return text.length > room ? text.slice(0, room) : text;
}
