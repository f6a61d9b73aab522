import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { Release } from '#src/core/contracts/release.ts';

const AHEAD_PX = 200;

/** Watches an element that stands for a message. */
export type WatchSight = (element: Element, id: string) => Release;

/** Says which messages come into sight, the lowest first: people read the newest. One observer serves all of them. */
export function useInSight(onSeen: (id: string) => void): WatchSight {
  const tell = useEffectEvent(onSeen);
  const observer = useRef<IntersectionObserver>(undefined);
  const [waiting] = useState(() => new Map<Element, string>());
  useEffect(() => {
    const own = new IntersectionObserver(
      (entries) => {
        const seen = entries.filter(({ isIntersecting }) => isIntersecting);
        for (const { target } of seen.toSorted((a, b) => b.boundingClientRect.top - a.boundingClientRect.top)) {
          const id = waiting.get(target);
          if (id) tell(id);
        }
      },
      { rootMargin: `${AHEAD_PX}px 0px` },
    );
    observer.current = own;
    // The rows inside were drawn first.
    for (const element of waiting.keys()) own.observe(element);
    return () => own.disconnect();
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
