// One navigation rail for all pages. On phones it stands inside the list that a page uncovers, so each page says where;
// the rail itself is moved there and keeps its state.
import { useLayoutEffect, useRef } from 'react';

let host: HTMLElement | undefined;

/** The element that the layout draws the rail into. */
export function railHostElement(): HTMLElement {
  if (!host) {
    host = document.createElement('div');
    host.style.display = 'contents';
  }
  return host;
}

/** The place of the rail in a page. The slot mounted last has it. */
export function RailSlot() {
  const slot = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const place = slot.current;
    const rail = railHostElement();
    place?.append(rail);
    return () => {
      if (rail.parentElement === place) rail.remove();
    };
  }, []);
  return <div ref={slot} className="contents" />;
}
