import { useEffect, useEffectEvent, type ReactNode, type ReactPortal, type RefObject } from 'react';
import { createPortal } from 'react-dom';
import type { CaretPoint } from './caret-coordinates.ts';

const GAP_PX = 6;
const WINDOW_EDGE_PX = 8;

export interface CaretDropdownOptions {
  readonly textareaRef: RefObject<HTMLTextAreaElement | null>;
  readonly isOpen: boolean;
  /** Called when the dropdown's position would no longer be right. */
  readonly onClose: () => void;
  readonly dropdownWidth?: number;
}

/** Distances from the edges of the window, for `position: fixed`. */
export interface DropdownPlace {
  readonly bottom: number;
  readonly left: number;
}

export interface CaretDropdown {
  /** Places the dropdown above the text area, starting at the caret if there is room. */
  readonly computeBottomPosition: (caret: CaretPoint) => DropdownPlace;
  /** Renders a dropdown, marked with `data-autocomplete-dropdown`, above everything else. */
  readonly renderPortal: (dropdown: ReactNode) => ReactPortal;
}

export function useCaretDropdown({
  textareaRef,
  isOpen,
  onClose,
  dropdownWidth = 280,
}: CaretDropdownOptions): CaretDropdown {
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (!isOpen) return undefined;
    const stop = new AbortController();
    const onScroll = ({ target }: Event) => {
      const isHarmless =
        target instanceof Element &&
        (target.closest('[data-autocomplete-dropdown]') || isFollowing(target, textareaRef));
      if (!isHarmless) close();
    };
    window.addEventListener('scroll', onScroll, { capture: true, signal: stop.signal });
    window.addEventListener('resize', () => close(), { signal: stop.signal });
    return () => stop.abort();
  }, [textareaRef, isOpen]);

  const computeBottomPosition = (caret: CaretPoint): DropdownPlace => {
    const field = textareaRef.current;
    if (!field) return { bottom: 0, left: 0 };
    const box = field.getBoundingClientRect();
    const left = box.left + Math.max(0, Math.min(caret.left, field.clientWidth - dropdownWidth));
    const rightmost = window.innerWidth - dropdownWidth - WINDOW_EDGE_PX;
    return {
      bottom: window.innerHeight - box.top + GAP_PX,
      left: Math.max(WINDOW_EDGE_PX, Math.min(left, rightmost)),
    };
  };
  return { computeBottomPosition, renderPortal: (dropdown) => createPortal(dropdown, document.body) };
}

/**
 * Scrolling by the app must not close the list: a conversation follows its newest message, and a long text its caret.
 * If the list closed, the Enter meant for it would send the message.
 */
const isFollowing = (area: Element, { current: field }: CaretDropdownOptions['textareaRef']): boolean =>
  !area.contains(field?.parentNode ?? null) && area.scrollTop + area.clientHeight >= area.scrollHeight - 1;
