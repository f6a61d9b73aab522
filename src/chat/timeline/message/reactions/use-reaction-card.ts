import { useEffect, useRef, useState, type FocusEvent, type KeyboardEvent, type PointerEvent } from 'react';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { focusableIn, focusAfter } from './card-focus.ts';

const OPEN_DELAY_MS = 350;
/** Long enough to reach the card with the pointer. */
const CLOSE_DELAY_MS = 120;
const LONG_PRESS_MS = 450;
const SLOP_PX = 10;

type Timer = ReturnType<typeof setTimeout>;

/** When the card of a pill is open, whatever it is worked with. The handlers belong on the pill and on the card. */
export function useReactionCard() {
  const [open, setOpen] = useState(false);
  const isCoarse = useIsCoarsePointer();
  const pill = useRef<HTMLButtonElement>(null);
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
  const leave = ({ pointerType }: PointerEvent) => {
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
  const closeUnlessInside = ({ relatedTarget }: FocusEvent) => {
    const isInside = [pill, card].some(({ current }) => current?.contains(relatedTarget as Node | null));
    if (!isInside) close();
  };

  return {
    open,
    pill,
    card,
    close,
    /** Whether the click ends a long press; asked once for each click. */
    takeLongPress: (): boolean => {
      const was = wasLongPress.current;
      wasLongPress.current = false;
      return was;
    },
    onEscape: (event: globalThis.KeyboardEvent): void => {
      event.preventDefault();
      const hadFocus = [pill, card].some(({ current }) => current?.contains(document.activeElement));
      close();
      if (hadFocus) focusPill();
    },
    pillHandlers: {
      onPointerEnter({ pointerType }: PointerEvent): void {
        if (pointerType !== 'touch' && !isCoarse) wait(OPEN_DELAY_MS, () => setOpen(true));
      },
      onPointerLeave: leave,
      onPointerDown(event: PointerEvent): void {
        if (event.pointerType !== 'touch') return;
        event.stopPropagation();
        wasLongPress.current = false;
        press.current = { x: event.clientX, y: event.clientY };
        wait(LONG_PRESS_MS, () => {
          press.current = undefined;
          wasLongPress.current = true;
          setOpen(true);
        });
      },
      onPointerMove({ clientX, clientY }: PointerEvent): void {
        const start = press.current;
        if (start && Math.hypot(clientX - start.x, clientY - start.y) > SLOP_PX) endPress();
      },
      onPointerUp: endPress,
      onPointerCancel: endPress,
      onFocus({ currentTarget }: FocusEvent): void {
        if (!isGivenBack.current && currentTarget.matches(':focus-visible')) setOpen(true);
      },
      onBlur: closeUnlessInside,
      onKeyDown(event: KeyboardEvent): void {
        const first = open && isTab(event) && !event.shiftKey && card.current && focusableIn(card.current)[0];
        if (!first) return;
        event.preventDefault();
        first.focus();
      },
    },
    cardHandlers: {
      onPointerEnter: stay,
      onPointerLeave: leave,
      onBlur: closeUnlessInside,
      onKeyDown(event: KeyboardEvent): void {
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

/** With other keys it belongs to the system. */
const isTab = ({ key, altKey, ctrlKey, metaKey }: KeyboardEvent): boolean =>
  key === 'Tab' && !altKey && !ctrlKey && !metaKey;
