import { useEffect, useState } from 'react';

/**
 * Keeps an element mounted during its exit transition. `visible` follows `mounted` after two frames, so that the entry
 * transition starts from the hidden state. An element that is open from the start has no transition.
 */
export function useMountTransition(
  open: boolean,
  exitMs = 200,
): { readonly mounted: boolean; readonly visible: boolean } {
  const [wasOpen, setWasOpen] = useState(open);
  const [isLeaving, setLeaving] = useState(false);
  const [hasEntered, setEntered] = useState(open);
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
