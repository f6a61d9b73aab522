import { useEffect } from 'react';

/**
 * Without a graphics card, blurring the page behind a dialog takes a tenth of a second per frame while anything moves.
 * The style sheet then omits the blur. Browsers that don't report the card keep it.
 */
export function GraphicsCardCheck(): null {
  useEffect(() => {
    const mark = (card: GPUAdapter | null) =>
      document.documentElement.toggleAttribute('data-no-graphics-card', !card || card.info.isFallbackAdapter);
    navigator.gpu?.requestAdapter().then(mark, () => {});
  }, []);
  return null;
}
