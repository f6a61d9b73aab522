import type { InlineToken, MessageToken } from './types.ts';

const INLINE_TYPES: ReadonlySet<MessageToken['type']> = new Set<InlineToken['type']>([
  'text',
  'inline-code',
  'mention',
  'text-mention',
  'everyone-mention',
  'nostr-link',
  'hashtag',
  'relay-link',
  'inline-link',
  'magnet-link',
  'nsite-link',
  'payment-link',
  'self-link',
  'md-link',
]);

/** Whether a token is part of the surrounding line of text. */
export const isInlineToken = (token: MessageToken): token is InlineToken =>
  token.type === 'math' ? !token.display : INLINE_TYPES.has(token.type);
