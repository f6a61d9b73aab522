import { useEffect } from 'react';

/**
 * Where the processor draws, blurring the page behind a dialog takes a tenth of a second for each frame, as long as
 * anything moves. The styles leave the blur out then. Browsers that don't tell keep it.
 */
export function GraphicsCardCheck(): null {
  useEffect(() => {
    const mark = (card: GPUAdapter | null) =>
      document.documentElement.toggleAttribute('data-no-graphics-card', !card || card.info.isFallbackAdapter);
    navigator.gpu?.requestAdapter().then(mark, () => {});
  }, []);
  return null;
}
