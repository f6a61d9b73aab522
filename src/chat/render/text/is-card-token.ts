import type { MessageToken } from './types.ts';

/** Whether a card can replace the token's link. A card costs more to render than a word, and has its own lines. */
export const isCardToken = ({ type }: MessageToken): boolean =>
  /^(?:link|nevent|naddr|(?:velk-|group-)?invite|gift|self-chat)-embed$/.test(type);
