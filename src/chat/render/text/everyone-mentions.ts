import type { ListToken, MessageToken } from './types.ts';

/** "@everyone" as a separate word; captures the character before it. */
export const EVERYONE_MENTION_PATTERN = /(^|[^\p{L}\p{N}_@])@everyone(?![\p{L}\p{N}_])/u;
const ALL_MENTIONS = new RegExp(EVERYONE_MENTION_PATTERN, 'gu');

/** Marks these mentions if the author is allowed to mention everyone. */
export function settleEveryoneMentions(tokens: readonly MessageToken[]): MessageToken[] {
  return tokens.flatMap((token) => {
    if (token.type === 'text') return splitText(token.value);
    if (token.type === 'list') return settleList(token);
    if ('tokens' in token) return { ...token, tokens: settleEveryoneMentions(token.tokens) };
    if (token.type !== 'table') return token;
    const { header, rows } = token;
    return {
      ...token,
      header: header.map(settleEveryoneMentions),
      rows: rows.map((row) => row.map(settleEveryoneMentions)),
    };
  });
}

const settleList = (list: ListToken): ListToken => ({
  ...list,
  items: list.items.map(settleEveryoneMentions),
  children: list.children?.map((nested) => nested && settleList(nested)),
});

function splitText(text: string): MessageToken[] {
  const tokens: MessageToken[] = [];
  let at = 0;
  for (const { 0: match, 1: before = '', index } of text.matchAll(ALL_MENTIONS)) {
    const start = index + before.length;
    if (start > at) tokens.push({ type: 'text', value: text.slice(at, start) });
    tokens.push({ type: 'everyone-mention', raw: match.slice(before.length) });
    at = index + match.length;
  }
  if (at < text.length) tokens.push({ type: 'text', value: text.slice(at) });
  return tokens;
}
