import type { ContentImageRef, MessageToken } from '#src/chat/render/text/types.ts';

/** The pictures that one can look at, in reading order. */
export const imagesOf = (tokens: readonly MessageToken[]): readonly ContentImageRef[] =>
  tokens.flatMap((token) => {
    if (token.type === 'image-embed') return [token];
    return token.type === 'image-gallery' ? token.urls : [];
  });
