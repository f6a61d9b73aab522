import type { ContentImageRef, MessageToken } from '#src/chat/render/text/types.ts';

/** The images that the lightbox can show, in reading order. */
export const imagesOf = (tokens: readonly MessageToken[]): readonly ContentImageRef[] =>
  tokens.flatMap((token) => {
    if (token.type === 'image-embed') return [token];
    return token.type === 'image-gallery' ? token.urls : [];
  });
