import { useEffect, useRef, useState, type RefObject } from 'react';
import { QUOTE_BUTTON } from '../../dom-attributes.ts';

/** Waits until the menu that started the mode has closed, because closing it clears the selection. */
const SELECT_DELAY_MS = 350;

export interface SelectTextMode {
  readonly active: boolean;
  readonly start: () => void;
  readonly stop: () => void;
  /** Attach this to the message's body. */
  readonly bodyRef: RefObject<HTMLDivElement | null>;
}

/**
 * On touch screens a long press opens the menu, so selecting text is a separate mode. It starts with the whole text
 * selected.
 */
export function useSelectTextMode(): SelectTextMode {
  const [active, setActive] = useState(false);
  const bodyRef = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!active) return undefined;
    const timer = setTimeout(
      () => bodyRef.current && getSelection()?.selectAllChildren(bodyRef.current),
      SELECT_DELAY_MS,
    );
    const endOutside = ({ target }: PointerEvent) => {
      const isInside = target instanceof Element && target.closest(`[${QUOTE_BUTTON}]`) !== null;
      if (!isInside && !bodyRef.current?.contains(target as Node)) setActive(false);
    };
    document.addEventListener('pointerdown', endOutside, true);
    return () => {
      clearTimeout(timer);
      document.removeEventListener('pointerdown', endOutside, true);
    };
  }, [active]);
  return { active, start: () => setActive(true), stop: () => setActive(false), bodyRef };
}
