import type { MessageToken } from './types.ts';

type TokenTypes = ReadonlySet<MessageToken['type']>;

const BLOCKS: TokenTypes = new Set<MessageToken['type']>(['lightning-invoice', 'cashu-token', 'code-block', 'quote']);
/** Inside a quote, a list and their like they are only links, which stand among words. */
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

/** Takes the blank space off texts where they meet a block, which brings its own. */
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

/** A card without blank space around it in the text: what stands in its place needs a line of its own. */
export function isCardSetApart(token: MessageToken): boolean {
  if (!CARDS.has(token.type)) return false;
  // An address that came as a link shows the link first, within the text.
  return token.type !== 'naddr-embed' || !token.url || token.addr.kind === EMOJI_SET_KIND;
}
