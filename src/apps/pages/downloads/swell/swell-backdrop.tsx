import { useEffect, useRef } from 'react';
import { startSwell } from './start-swell.ts';

interface SwellBackdropProps {
  /** The scrolling element in front of the sea. Its position makes the sea rise. */
  readonly scroller: HTMLElement | null;
}

export function SwellBackdrop({ scroller }: SwellBackdropProps) {
  const sea = useRef<HTMLDivElement>(null);
  useEffect(() => (scroller && sea.current ? startSwell(sea.current, scroller) : undefined), [scroller]);
  return (
    <div
      ref={sea}
      aria-hidden
      className="pointer-events-none absolute inset-0 overflow-hidden font-mono text-sm leading-none whitespace-pre select-none contain-strict"
    />
  );
}
