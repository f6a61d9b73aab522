import { useLayoutEffect, useRef, useState, type RefObject } from 'react';
import { overflowCount } from './overflow-count.ts';

/** A title that is narrower than this is useless. */
const TITLE_PX = 144;

interface Overflow {
  /** For the title, which takes the width that its buttons leave. */
  readonly titleRef: RefObject<HTMLDivElement | null>;
  readonly count: number;
}

/** How many of up to `max` header buttons don't fit next to the title. */
export function useOverflowCount(max: number): Overflow {
  const titleRef = useRef<HTMLDivElement>(null);
  const [count, setCount] = useState(0);
  useLayoutEffect(() => {
    const title = titleRef.current;
    if (!title) return undefined;
    const measure = () => setCount((now) => overflowCount(now, max, title.clientWidth - TITLE_PX));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(title);
    return () => observer.disconnect();
  }, [max]);
  return { titleRef, count: Math.min(count, max) };
}
