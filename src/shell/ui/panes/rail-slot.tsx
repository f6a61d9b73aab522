'use no memo';

// All pages share one navigation rail. On phones it is part of the list that a page covers, so each page provides a
// slot for it. The rail's element is moved between slots and keeps its state.
import { useLayoutEffect, useRef } from 'react';

let host: HTMLElement | undefined;
/** The mounted slots, newest last. */
const slots = new Set<HTMLElement>();

/** The element into which the layout renders the rail. */
export function railHostElement(): HTMLElement {
  if (!host) {
    host = document.createElement('div');
    host.style.display = 'contents';
  }
  return host;
}

/**
 * The position of the rail on a page. The most recently mounted slot contains it; when that unmounts, the previous one
 * does again.
 */
export function RailSlot() {
  const slot = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const place = slot.current;
    if (!place) return undefined;
    const rail = railHostElement();
    slots.add(place);
    place.append(rail);
    return () => {
      slots.delete(place);
      if (rail.parentElement !== place) return;
      rail.remove();
      [...slots].at(-1)?.append(rail);
    };
  }, []);
  return <div ref={slot} className="contents" />;
}
