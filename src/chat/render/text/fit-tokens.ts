// Keeps a message from exhausting the page: content within a budget is formatted, the rest becomes plain text.
import { safeNaddrEncode, safeNeventEncode, safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { isCardToken } from './is-card-token.ts';
import type { ListToken, MessageToken, TextToken } from './types.ts';

/** Estimated number of DOM elements. */
const MAX_COST = 3_200;
/** A link or chip with its icon. */
const PIECE_COST = 3;
/** An image or other file, including the components that load it. */
const MEDIA_COST = 16;
/** A link preview, which must also be fetched. */
const CARD_COST = 40;

interface Budget {
  left: number;
}

/** Returns the same array if everything fits, as for nearly every message. */
export function fitTokens(tokens: readonly MessageToken[]): readonly MessageToken[] {
  const budget = { left: MAX_COST };
  const fitting = fitAll(tokens, budget);
  return budget.left < 0 ? fitting : tokens;
}

function fitAll(tokens: readonly MessageToken[], budget: Budget): MessageToken[] {
  const fitting: MessageToken[] = [];
  for (const [index, token] of tokens.entries()) {
    if (budget.left < 0) {
      fitting.push(plainText(tokens.slice(index)));
      break;
    }
    fitting.push(fit(token, budget));
  }
  return fitting;
}

function fit(token: MessageToken, budget: Budget): MessageToken {
  if (token.type === 'text') {
    budget.left -= countMarks(token.value) / 2;
    return budget.left < 0 ? { ...token, isPlain: true } : token;
  }
  budget.left -= costOf(token);
  if (token.type === 'list') return fitList(token, budget);
  if ('tokens' in token) return { ...token, tokens: fitAll(token.tokens, budget) };
  if (token.type !== 'table') return token;
  const rows: (readonly MessageToken[])[][] = [];
  for (const [index, row] of token.rows.entries()) {
    if (budget.left < 0) {
      rows.push([[plainText(token.rows.slice(index).flat(2))]]);
      break;
    }
    rows.push(row.map((cell) => fitCell(cell, budget)));
  }
  return { ...token, header: token.header.map((cell) => fitCell(cell, budget)), rows };
}

function costOf(token: MessageToken): number {
  if (isCardToken(token)) return CARD_COST;
  return /^(?:image|media|file)-embed$/.test(token.type) ? MEDIA_COST : PIECE_COST;
}

function fitCell(cell: readonly MessageToken[], budget: Budget): readonly MessageToken[] {
  budget.left--;
  return fitAll(cell, budget);
}

function fitList(list: ListToken, budget: Budget): ListToken {
  const items: (readonly MessageToken[])[] = [];
  const children: (ListToken | undefined)[] = [];
  for (const [index, item] of list.items.entries()) {
    if (budget.left < 0) {
      items.push([
        plainText([{ ...list, items: list.items.slice(index), children: list.children?.slice(index) ?? [] }]),
      ]);
      break;
    }
    items.push(fitCell(item, budget));
    const nested = list.children?.[index];
    children.push(nested && fitList(nested, budget));
  }
  return { ...list, items, ...(list.children && { children }) };
}

function countMarks(text: string): number {
  let count = 0;
  for (let at = 0; at < text.length; at++) {
    const character = text.charCodeAt(at);
    // "*", "_", "~" and "|"
    if (character === 42 || character === 95 || character === 126 || character === 124) count++;
  }
  return count;
}

const plainText = (tokens: readonly MessageToken[]): TextToken => ({
  type: 'text',
  value: tokens.map(textOf).join(''),
  isPlain: true,
});

/** The plain text of a token. */
function textOf(token: MessageToken): string {
  if ('raw' in token) return token.raw;
  if ('url' in token && token.type !== 'md-link' && token.type !== 'naddr-embed') return `${token.url} `;
  switch (token.type) {
    case 'text':
      return token.value;
    case 'inline-code':
      return token.code;
    case 'code-block':
      return `\n${token.code}\n`;
    case 'md-link':
      return `${token.text} (${token.url})`;
    case 'mention':
      return `@${safeNpubEncode(token.pubkey) ?? token.pubkey}`;
    case 'quote':
    case 'subtext':
    case 'heading':
      return `\n${token.tokens.map(textOf).join('')}\n`;
    case 'list':
      return token.items
        .map((item, index) => {
          const nested = token.children?.[index];
          return `\n- ${item.map(textOf).join('')}${nested ? textOf(nested) : ''}`;
        })
        .join('');
    case 'table':
      return [token.header, ...token.rows]
        .map((row) => `\n${row.map((cell) => cell.map(textOf).join('')).join(' | ')}`)
        .join('');
    case 'rule':
      return '\n';
    case 'nevent-embed':
      return safeNeventEncode({ id: token.eventId, author: token.author, relays: token.relays }) ?? token.eventId;
    case 'naddr-embed':
      return safeNaddrEncode(token.addr) ?? '';
    case 'image-gallery':
      return token.urls.map(({ url }) => `\n${url}`).join('');
    case 'lightning-invoice':
      return token.invoice;
  }
}
