import { useLayoutEffect } from 'react';
import { PaintLayer } from './paint/paint-layer.tsx';
import { usePaintedText } from './paint/use-painted-text.ts';
import type { RichText } from './use-rich-text.ts';

/** Puts the text into its text area and paints it over the letters there. Both stand in an `rt-field`. */
export function PaintedText({ rich }: { readonly rich: RichText }) {
  const { model, show } = rich;
  // React would set the value before anybody could ask where the caret was.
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
