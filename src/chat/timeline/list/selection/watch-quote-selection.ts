import { steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { QUOTE_ENABLED, QUOTE_KEY } from '../../dom-attributes.ts';
import { quoteFromRange, quoteSourceForRange, selectedRange } from '../quotes/selected-quote.ts';
import { setQuoteSelection, type QuoteSelection } from './quote-selection.ts';

/** Pressing the button can clear the selection, so the quote is kept until the click arrives. */
const PRESS_MS = 800;

let isMouseSelecting = false;
let keptUntilMs = 0;
let frame: number | undefined;
let stopFollowing: Release | undefined;

/** Call this when the button is pressed: preserves the selection for a moment. */
export const keepQuoteSelection = (): void => void (keptUntilMs = steadyMs() + PRESS_MS);
export const releaseQuoteSelection = (): void => void (keptUntilMs = 0);

/** Call this when the quote has been used. */
export function endQuoteSelection(): void {
  releaseQuoteSelection();
  getSelection()?.removeAllRanges();
  setSelection(undefined);
}

/** Watches the selection on the page. */
export function watchQuoteSelection(): Release {
  const stop = new AbortController();
  const captured = { capture: true, signal: stop.signal };
  document.addEventListener('selectionchange', schedule, { signal: stop.signal });
  const press = (event: Event) => {
    // While the mouse is still selecting, the button would chase the selection.
    if (isMousePress(event)) isMouseSelecting = true;
  };
  document.addEventListener('pointerdown', press, captured);
  const lift = () => {
    isMouseSelecting = false;
    schedule();
  };
  document.addEventListener('pointerup', lift, captured);
  document.addEventListener('pointercancel', lift, captured);
  schedule();
  return () => {
    stop.abort();
    stopFollowing?.();
    stopFollowing = undefined;
    isMouseSelecting = false;
    if (frame !== undefined) cancelAnimationFrame(frame);
    frame = undefined;
  };
}

const isMousePress = (event: Event): boolean =>
  event instanceof PointerEvent && event.type === 'pointerdown' && event.pointerType === 'mouse' && event.button === 0;

function schedule(): void {
  frame ??= requestAnimationFrame(() => {
    frame = undefined;
    if (steadyMs() >= keptUntilMs) setSelection(isMouseSelecting ? undefined : readSelection());
  });
}

function readSelection(): QuoteSelection | undefined {
  const range = selectedRange();
  const source = range && quoteSourceForRange(range);
  const key = source?.getAttribute(QUOTE_KEY);
  if (!range || !source || !key || !source.hasAttribute(QUOTE_ENABLED)) return undefined;
  const rect = range.getBoundingClientRect();
  const isVisible = (rect.width > 0 || rect.height > 0) && rect.bottom >= 0 && rect.top <= innerHeight;
  const quote = isVisible ? quoteFromRange(source, range) : undefined;
  return quote && { key, quote, rect };
}

function setSelection(next: QuoteSelection | undefined): void {
  setQuoteSelection(next);
  if (next) {
    stopFollowing ??= followSelection();
  } else {
    stopFollowing?.();
    stopFollowing = undefined;
  }
}

/** Moves the button along with the text. */
function followSelection(): Release {
  const stop = new AbortController();
  window.addEventListener('scroll', schedule, { capture: true, passive: true, signal: stop.signal });
  window.addEventListener('resize', schedule, { signal: stop.signal });
  return () => stop.abort();
}
