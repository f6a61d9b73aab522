import type { MessageToken } from './types.ts';

/** Whether a card may stand in place of the link: it costs more than a word, and is drawn on lines of its own. */
export const isCardToken = ({ type }: MessageToken): boolean =>
  /^(?:link|nevent|naddr|(?:velk-|group-)?invite|gift|self-chat)-embed$/.test(type);
