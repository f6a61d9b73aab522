import { memo, useLayoutEffect, type RefObject } from 'react';
import { CustomEmojiImage } from '#src/media/pictures/custom-emoji-image.tsx';
import { alignPaintPieces, type PaintPiece } from './paint-pieces.ts';

export interface PaintLayerProps {
  readonly layerRef: RefObject<HTMLDivElement | null>;
  readonly pieces: readonly PaintPiece[];
}

/** Renders the text in pieces, exactly over the invisible letters of the text area. */
export const PaintLayer = memo(function PaintLayer({ layerRef, pieces }: PaintLayerProps) {
  useLayoutEffect(() => {
    if (layerRef.current) alignPaintPieces(layerRef.current, pieces);
  }, [layerRef, pieces]);
  return (
    <div ref={layerRef} className="rt-layer">
      {withKeys(pieces).map(([key, piece]) => (
        <PaintedPiece key={key} piece={piece} />
      ))}
    </div>
  );
});

/** An image keeps its element when the text before it changes, and only changed text pieces render again. */
function withKeys(pieces: readonly PaintPiece[]): [key: string, piece: PaintPiece][] {
  const uses = new Map<string, number>();
  return pieces.map((piece) => {
    const name = piece.emoji ? `:${piece.emoji.shortcode}` : '';
    const use = uses.get(name) ?? 0;
    uses.set(name, use + 1);
    return [`${name} ${use}`, piece];
  });
}

function PaintedPiece({ piece: { at, text, className, x, rtl, top, height, emoji } }: { readonly piece: PaintPiece }) {
  return (
    <span
      data-at={at}
      dir={rtl ? 'rtl' : 'ltr'}
      className={emoji ? 'rt-piece rt-emoji' : `rt-piece ${className}`}
      style={{ [rtl ? 'right' : 'left']: x, top, lineHeight: `${height}px` }}
    >
      {emoji ? <span className="rt-placeholder">{text}</span> : text}
      {emoji && (
        <CustomEmojiImage
          name={emoji.shortcode}
          url={emoji.url}
          className="rt-emoji-img"
          fallback={<span className="rt-emoji-img">{text}</span>}
        />
      )}
    </span>
  );
}
