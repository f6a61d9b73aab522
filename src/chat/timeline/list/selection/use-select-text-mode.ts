import { useEffect, useRef, useState, type RefObject } from 'react';
import { QUOTE_BUTTON } from '../../dom-attributes.ts';

/** The menu that asked for it has closed by then, and no longer takes the selection away. */
const SELECT_DELAY_MS = 350;

export interface SelectTextMode {
  readonly active: boolean;
  readonly start: () => void;
  readonly stop: () => void;
  /** For the message's body. */
  readonly bodyRef: RefObject<HTMLDivElement | null>;
}

/** On touch screens a long press opens the menu, so selecting text is a mode. It begins with the whole text. */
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
