import { useEffect, useRef, useState, type ReactNode, type RefObject } from 'react';

const AHEAD_PX = 300;

export interface DeferredRowProps {
  /** If false, the row renders immediately. */
  readonly active: boolean;
  /** The height of the placeholder in pixels. */
  readonly minHeight: number;
  /** The scrolling element, if it isn't the page. */
  readonly rootRef?: RefObject<Element | null>;
  readonly children: ReactNode;
}

/** A row of a long list that renders when it comes near the view, and stays mounted afterwards. */
export function DeferredRow({ active, minHeight, rootRef, children }: DeferredRowProps) {
  const [isShown, setIsShown] = useState(!active);
  if (!active && !isShown) setIsShown(true);
  const placeholder = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isShown || !placeholder.current) return undefined;
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some((entry) => entry.isIntersecting)) setIsShown(true);
      },
      { root: rootRef?.current ?? null, rootMargin: `${AHEAD_PX}px` },
    );
    observer.observe(placeholder.current);
    return () => observer.disconnect();
  }, [isShown, rootRef]);
  return isShown ? children : <div ref={placeholder} aria-hidden style={{ minHeight }} />;
}
