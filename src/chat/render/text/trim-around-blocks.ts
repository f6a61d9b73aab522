import type { MessageToken } from './types.ts';

const SET_APART: ReadonlySet<MessageToken['type']> = new Set<MessageToken['type']>([
  'image-embed',
  'media-embed',
  'file-embed',
  'nevent-embed',
  'naddr-embed',
  'lightning-invoice',
  'cashu-token',
  'code-block',
  'quote',
  'invite-embed',
  'gift-embed',
  'velk-invite-embed',
  'group-invite-embed',
]);
const EMOJI_SET_KIND = 30030;

/** Takes the blank space off texts where they meet a block, which brings its own. */
export function trimAroundBlocks(tokens: readonly MessageToken[]): MessageToken[] {
  return tokens.map((token, index) => {
    if (token.type !== 'text') return token;
    let { value } = token;
    if (isSetApart(tokens[index + 1])) value = value.trimEnd();
    if (isSetApart(tokens[index - 1])) value = value.trimStart();
    return value === token.value ? token : { type: 'text', value };
  });
}

function isSetApart(token: MessageToken | undefined): boolean {
  if (!token || !SET_APART.has(token.type)) return false;
  // An address that came as a link shows the link first, within the text.
  return token.type !== 'naddr-embed' || !token.url || token.addr.kind === EMOJI_SET_KIND;
}
