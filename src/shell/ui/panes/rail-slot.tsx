// One navigation rail for all pages. On phones it stands inside the list that a page uncovers, so each page says where;
// the rail itself is moved there and keeps its state.
import { useLayoutEffect, useRef } from 'react';

let host: HTMLElement | undefined;
/** Those on the screen, the newest last. */
const slots = new Set<HTMLElement>();

/** The element that the layout draws the rail into. */
export function railHostElement(): HTMLElement {
  if (!host) {
    host = document.createElement('div');
    host.style.display = 'contents';
  }
  return host;
}

/** The place of the rail in a page. The slot mounted last has it; after that, the one before has it again. */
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
