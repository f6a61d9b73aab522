import { useEffect, useState } from 'react';

/**
 * Keeps an element on the page while it leaves. `visible` follows `mounted` by two frames, so that the element begins
 * where it comes from.
 */
export function useMountTransition(
  open: boolean,
  exitMs = 200,
): { readonly mounted: boolean; readonly visible: boolean } {
  const [wasOpen, setWasOpen] = useState(open);
  const [isLeaving, setLeaving] = useState(false);
  const [hasEntered, setEntered] = useState(false);
  if (open !== wasOpen) {
    setWasOpen(open);
    setLeaving(!open);
    setEntered(false);
  }
  useEffect(() => {
    if (!open) {
      const timer = setTimeout(() => setLeaving(false), exitMs);
      return () => clearTimeout(timer);
    }
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setEntered(true));
    });
    return () => cancelAnimationFrame(frame);
  }, [open, exitMs]);
  return { mounted: open || isLeaving, visible: open && hasEntered };
}
