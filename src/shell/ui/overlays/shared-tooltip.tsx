import { useEffect, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { InsideDialogContext } from './portal-container.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from './tooltip.tsx';

const SHOW_DELAY_MS = 600;
/** Long enough to move the pointer onto the tooltip. */
const HIDE_DELAY_MS = 120;
const PRESS_KEYS: ReadonlySet<string> = new Set(['Enter', ' ']);

interface Tip {
  readonly text: string;
  readonly rect: DOMRect;
  readonly insideDialog: boolean;
}

/** The single tooltip for all elements with `data-tip`. Render it once near the root. */
export function SharedTooltip(): ReactNode {
  const [tip, setTip] = useState<Tip>();
  useEffect(() => watchTips(setTip), []);
  if (!tip) return null;
  const { left, top, width, height } = tip.rect;
  return (
    <InsideDialogContext value={tip.insideDialog}>
      <Tooltip open>
        <TooltipTrigger asChild>
          <span aria-hidden className="pointer-events-none fixed" style={{ left, top, width, height }} />
        </TooltipTrigger>
        <TooltipContent data-tip-text="">{tip.text}</TooltipContent>
      </Tooltip>
    </InsideDialogContext>
  );
}

/** Watches the pointer and the keyboard focus globally, so that elements need no tooltip components of their own. */
function watchTips(setTip: (tip: Tip | undefined) => void) {
  let shown: Element | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const show = (element: HTMLElement) => {
    shown = element;
    const insideDialog = element.closest('[role="dialog"], [role="alertdialog"]') !== null;
    setTip({ text: element.dataset.tip ?? '', rect: element.getBoundingClientRect(), insideDialog });
  };
  const hide = () => {
    clearTimeout(timer);
    shown = undefined;
    setTip(undefined);
  };
  const aim = (target: EventTarget | null, delayMs: number) => {
    const element = target instanceof Element ? target.closest<HTMLElement>('[data-tip]') : null;
    if (element && element === shown) return clearTimeout(timer);
    clearTimeout(timer);
    if (element?.dataset.tip) timer = setTimeout(() => element.isConnected && show(element), delayMs);
    else if (shown) timer = setTimeout(hide, HIDE_DELAY_MS);
  };

  // After a tap, browsers report the element under the finger as hovered.
  const hover = matchMedia('(hover: hover)');
  let pressedAt = '';
  /**
   * After using the pointer, the focus can return to a button, for example from a menu. Its tooltip should not appear
   * then.
   */
  let isPointing = false;
  const stop = new AbortController();
  const on = (type: string, listener: (event: Event) => void) =>
    document.addEventListener(type, listener, { capture: true, passive: true, signal: stop.signal });
  on('pointerover', (event) => {
    if (!hover.matches || (event as PointerEvent).pointerType === 'touch') return;
    // An element that appears under the pointer after a press gets no tooltip.
    if (placeOf(event) === pressedAt) return;
    const overTip = event.target instanceof Element && event.target.closest('[data-tip-text]');
    if (overTip) clearTimeout(timer);
    else aim(event.target, shown ? 0 : SHOW_DELAY_MS);
  });
  on('focusin', ({ target }) => {
    if (!isPointing && target instanceof Element && target.matches(':focus-visible')) aim(target, 0);
  });
  on('focusout', hide);
  on('pointerdown', (event) => {
    pressedAt = placeOf(event);
    isPointing = true;
    hide();
  });
  on('scroll', hide);
  on('keydown', (event) => {
    const { key } = event as KeyboardEvent;
    const isWriting = event.target instanceof Element && event.target.matches('input, textarea, [contenteditable]');
    // Typing and Escape don't mean that the user navigates with the keyboard.
    if (key === 'Tab' || (key !== 'Escape' && !isWriting)) isPointing = false;
    // The name may change when the element is pressed.
    if (PRESS_KEYS.has(key)) hide();
  });
  // Hides the tooltip before a dialog handles the key. Otherwise the tooltip on top would consume it.
  window.addEventListener('keydown', ({ key }) => key === 'Escape' && shown && flushSync(hide), {
    capture: true,
    signal: stop.signal,
  });
  // The pointer may already have been over an element before this started.
  if (hover.matches) aim([...document.querySelectorAll(':hover')].at(-1) ?? null, SHOW_DELAY_MS);
  return () => {
    stop.abort();
    clearTimeout(timer);
  };
}

const placeOf = (event: Event): string => `${(event as PointerEvent).clientX} ${(event as PointerEvent).clientY}`;
