import type { MessageToken } from './types.ts';

type TokenTypes = ReadonlySet<MessageToken['type']>;

const BLOCKS: TokenTypes = new Set<MessageToken['type']>(['lightning-invoice', 'cashu-token', 'code-block', 'quote']);
/** Inside quotes, lists and the like, these are only links within the text. */
const CARDS: TokenTypes = new Set<MessageToken['type']>([
  'image-embed',
  'media-embed',
  'file-embed',
  'nevent-embed',
  'naddr-embed',
  'invite-embed',
  'gift-embed',
  'velk-invite-embed',
  'group-invite-embed',
]);
const EMOJI_SET_KIND = 30030;

/** Trims text next to blocks, which have their own margins. */
export function trimAroundBlocks(tokens: readonly MessageToken[], isNested = false): MessageToken[] {
  const bringsSpace = (token: MessageToken | undefined) =>
    token !== undefined && (BLOCKS.has(token.type) || (!isNested && isCardSetApart(token)));
  return tokens.map((token, index) => {
    if (token.type !== 'text') return token;
    let { value } = token;
    if (bringsSpace(tokens[index + 1])) value = value.trimEnd();
    if (bringsSpace(tokens[index - 1])) value = value.trimStart();
    return value === token.value ? token : { type: 'text', value };
  });
}

/** Whether the white space around this card has been trimmed: whatever replaces the card then needs its own line. */
export function isCardSetApart(token: MessageToken): boolean {
  if (!CARDS.has(token.type)) return false;
  // An address that was written as a link shows that link first, as part of the text.
  return token.type !== 'naddr-embed' || !token.url || token.addr.kind === EMOJI_SET_KIND;
}
