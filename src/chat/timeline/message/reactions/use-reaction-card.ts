import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { focusableIn, focusAfter } from './card-focus.ts';

const OPEN_DELAY_MS = 350;
/** Enough time to move the pointer to the card. */
const CLOSE_DELAY_MS = 120;
const LONG_PRESS_MS = 450;
const SLOP_PX = 10;

const PILL_EVENTS = [
  'pointerenter',
  'pointerleave',
  'pointerdown',
  'pointermove',
  'pointerup',
  'pointercancel',
  'click',
  'focus',
  'blur',
  'keydown',
] as const;

type Timer = ReturnType<typeof setTimeout>;

/**
 * Controls when a pill's card is open, for mouse, touch and keyboard. The hook attaches its own listeners to the pill
 * and starts with the event that caused it to be mounted; the returned handlers belong on the card.
 */
export function useReactionCard(pill: RefObject<HTMLElement | null>, call: Event) {
  const [open, setOpen] = useState(() => call.target instanceof Element && call.target.matches(':focus-visible'));
  const isCoarse = useIsCoarsePointer();
  const card = useRef<HTMLDivElement>(null);
  const timer = useRef<Timer>(undefined);
  const press = useRef<{ readonly x: number; readonly y: number }>(undefined);
  const wasLongPress = useRef(false);
  const isGivenBack = useRef(false);
  useEffect(() => () => clearTimeout(timer.current), []);

  const wait = (delayMs: number, act: () => void) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(act, delayMs);
  };
  const stay = () => clearTimeout(timer.current);
  const close = () => {
    stay();
    setOpen(false);
  };
  const leave = ({ pointerType }: Pick<PointerEvent, 'pointerType'>) => {
    if (pointerType !== 'touch') wait(CLOSE_DELAY_MS, () => setOpen(false));
  };
  const endPress = () => {
    if (press.current) stay();
    press.current = undefined;
  };
  const focusPill = () => {
    isGivenBack.current = true;
    pill.current?.focus();
    isGivenBack.current = false;
  };
  const closeUnlessInside = ({ relatedTarget }: Pick<FocusEvent, 'relatedTarget'>) => {
    // On touch screens the card blocks the page, so nothing gets the focus when the finger of a long press is lifted.
    if (isCoarse && !relatedTarget) return;
    const isInside = [pill, card].some(({ current }) => current?.contains(relatedTarget as Node | null));
    if (!isInside) close();
  };

  const pillListeners = {
    pointerenter({ pointerType }: PointerEvent): void {
      if (pointerType !== 'touch' && !isCoarse) wait(OPEN_DELAY_MS, () => setOpen(true));
    },
    pointerleave: leave,
    pointerdown({ pointerType, clientX, clientY }: PointerEvent): void {
      if (pointerType !== 'touch') return;
      wasLongPress.current = false;
      press.current = { x: clientX, y: clientY };
      wait(LONG_PRESS_MS, () => {
        press.current = undefined;
        wasLongPress.current = true;
        setOpen(true);
      });
    },
    pointermove({ clientX, clientY }: PointerEvent): void {
      const start = press.current;
      if (start && Math.hypot(clientX - start.x, clientY - start.y) > SLOP_PX) endPress();
    },
    pointerup: endPress,
    pointercancel: endPress,
    /** The click that ends a long press must not add a reaction. */
    click(event: MouseEvent): void {
      if (wasLongPress.current) event.stopPropagation();
      wasLongPress.current = false;
    },
    focus(): void {
      if (!isGivenBack.current && pill.current?.matches(':focus-visible')) setOpen(true);
    },
    blur: closeUnlessInside,
    keydown(event: KeyboardEvent): void {
      const first = open && isTab(event) && !event.shiftKey && card.current && focusableIn(card.current)[0];
      if (!first) return;
      event.preventDefault();
      first.focus();
    },
  };
  const hear = useEffectEvent((event: Event) => {
    pillListeners[event.type as (typeof PILL_EVENTS)[number]](event as never);
  });
  /** The pointer may have left the pill before this code was loaded. */
  const answerCall = useEffectEvent((element: HTMLElement) => {
    if (!(call instanceof PointerEvent)) return;
    // A touch captures the pointer immediately, but the element matches `:active` only later.
    const isHeld = call.target instanceof Element && call.target.hasPointerCapture(call.pointerId);
    if (call.type === 'pointerdown' && (isHeld || element.matches(':active'))) pillListeners.pointerdown(call);
    else if (element.matches(':hover')) pillListeners.pointerenter(call);
  });
  useEffect(() => {
    const element = pill.current;
    if (!element) return undefined;
    answerCall(element);
    const stop = new AbortController();
    for (const type of PILL_EVENTS) element.addEventListener(type, (event) => hear(event), { signal: stop.signal });
    return () => stop.abort();
  }, [pill]);

  return {
    open,
    card,
    close,
    onEscape: (event: KeyboardEvent): void => {
      event.preventDefault();
      const hadFocus = [pill, card].some(({ current }) => current?.contains(document.activeElement));
      close();
      if (hadFocus) focusPill();
    },
    cardHandlers: {
      onPointerEnter: stay,
      onPointerLeave: leave,
      onBlur: closeUnlessInside,
      onKeyDown(event: React.KeyboardEvent): void {
        if (!isTab(event) || !card.current || !pill.current) return;
        const inside = focusableIn(card.current);
        if (document.activeElement !== (event.shiftKey ? inside[0] : inside.at(-1))) return;
        event.preventDefault();
        if (event.shiftKey) focusPill();
        else (focusAfter(pill.current, card.current) ?? pill.current).focus();
      },
    },
  };
}

/** With modifier keys, Tab belongs to the system. */
const isTab = ({
  key,
  altKey,
  ctrlKey,
  metaKey,
}: Pick<KeyboardEvent, 'key' | 'altKey' | 'ctrlKey' | 'metaKey'>): boolean =>
  key === 'Tab' && !altKey && !ctrlKey && !metaKey;
