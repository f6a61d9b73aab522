import { useLayoutEffect } from 'react';
import { PaintLayer } from './paint/paint-layer.tsx';
import { usePaintedText } from './paint/use-painted-text.ts';
import type { RichText } from './use-rich-text.ts';

/** Writes the text into its text area and paints it over the letters there. Both must be in an `rt-field` element. */
export function PaintedText({ rich }: { readonly rich: RichText }) {
  const { model, show } = rich;
  // `show` sets the value instead of React, which would do so before the caret's position could be read.
  useLayoutEffect(() => show(model), [show, model]);
  const { overlayRef, mirrorRef, linesRef, layerRef, pieces } = usePaintedText(rich);
  return (
    <div ref={overlayRef} aria-hidden data-painted={pieces && ''} className="rt-overlay">
      <div ref={mirrorRef} className="rt-inner">
        <div ref={linesRef} className="rt-lines" />
        <PaintLayer layerRef={layerRef} pieces={pieces ?? []} />
      </div>
    </div>
  );
}
