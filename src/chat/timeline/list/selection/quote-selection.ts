// What part of a message is selected and can be quoted: one value for the page, however many messages listen.
import { deviceMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/store/listeners.ts';
import type { ReplyQuote } from '#src/chat/timeline/fold/types.ts';
import { QUOTE_ENABLED, QUOTE_KEY } from '../../dom-attributes.ts';
import { quoteFromRange, quoteSourceForRange, selectedRange } from '../quotes/selected-quote.ts';
import type { SelectionRect } from './quote-button-position.ts';

export interface QuoteSelection {
  /** Of the message body that holds it. */
  readonly key: string;
  readonly quote: ReplyQuote;
  readonly rect: SelectionRect;
}

/** Pressing the button can end the selection; what it stood for is kept until the click arrives. */
const PRESS_MS = 800;

let current: QuoteSelection | undefined;
let isMouseSelecting = false;
let keptUntilMs = 0;
let frame: number | undefined;
let listenerCount = 0;
let stopListening: Release | undefined;
let stopFollowing: Release | undefined;
const listeners = new Listeners();

export const currentQuoteSelection = (): QuoteSelection | undefined => current;

export function subscribeQuoteSelection(listener: () => void): Release {
  if (listenerCount++ === 0) stopListening = watchSelection();
  const remove = listeners.subscribe(listener);
  return () => {
    remove();
    if (--listenerCount > 0) return;
    stopListening?.();
    setSelection(undefined);
  };
}

/** The button is being pressed: the selection stays what it is for a moment. */
export const keepQuoteSelection = (): void => void (keptUntilMs = deviceMs() + PRESS_MS);
export const releaseQuoteSelection = (): void => void (keptUntilMs = 0);

/** The quote has been taken. */
export function endQuoteSelection(): void {
  releaseQuoteSelection();
  getSelection()?.removeAllRanges();
  setSelection(undefined);
}

function watchSelection(): Release {
  const stop = new AbortController();
  const captured = { capture: true, signal: stop.signal };
  document.addEventListener('selectionchange', schedule, { signal: stop.signal });
  document.addEventListener(
    'pointerdown',
    ({ pointerType, button }) => {
      // The button would chase a selection that the mouse is still drawing.
      if (pointerType === 'mouse' && button === 0) isMouseSelecting = true;
    },
    captured,
  );
  const lift = () => {
    isMouseSelecting = false;
    schedule();
  };
  document.addEventListener('pointerup', lift, captured);
  document.addEventListener('pointercancel', lift, captured);
  return () => {
    stop.abort();
    isMouseSelecting = false;
    if (frame !== undefined) cancelAnimationFrame(frame);
    frame = undefined;
  };
}

function schedule(): void {
  frame ??= requestAnimationFrame(() => {
    frame = undefined;
    if (deviceMs() >= keptUntilMs) setSelection(isMouseSelecting ? undefined : readSelection());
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
  if (!next && !current) return;
  current = next;
  if (!next) {
    stopFollowing?.();
    stopFollowing = undefined;
  } else {
    stopFollowing ??= followSelection();
  }
  listeners.notify();
}

/** The button moves with the text. */
function followSelection(): Release {
  const stop = new AbortController();
  window.addEventListener('scroll', schedule, { capture: true, passive: true, signal: stop.signal });
  window.addEventListener('resize', schedule, { signal: stop.signal });
  return () => stop.abort();
}
