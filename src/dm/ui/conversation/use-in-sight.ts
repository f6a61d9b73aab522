import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { Release } from '#src/core/contracts/release.ts';

const AHEAD_PX = 200;

/** Observes the placeholder of a message. */
export type WatchSight = (element: Element, id: string) => Release;

/**
 * Reports messages that scroll into view, the lowest first, because users read the newest. All messages share one
 * observer.
 */
export function useInSight(onSeen: (id: string) => void): WatchSight {
  const notify = useEffectEvent(onSeen);
  const observer = useRef<IntersectionObserver>(undefined);
  const [waiting] = useState(() => new Map<Element, string>());
  useEffect(() => {
    const created = new IntersectionObserver(
      (entries) => {
        const seen = entries.filter(({ isIntersecting }) => isIntersecting);
        for (const { target } of seen.toSorted((a, b) => b.boundingClientRect.top - a.boundingClientRect.top)) {
          const id = waiting.get(target);
          if (id) notify(id);
        }
      },
      { rootMargin: `${AHEAD_PX}px 0px` },
    );
    observer.current = created;
    // The rows were mounted before this effect ran.
    for (const element of waiting.keys()) created.observe(element);
    return () => created.disconnect();
  }, [waiting]);
  const [watch] = useState((): WatchSight => (element, id) => {
    waiting.set(element, id);
    observer.current?.observe(element);
    return () => {
      waiting.delete(element);
      observer.current?.unobserve(element);
    };
  });
  return watch;
}
