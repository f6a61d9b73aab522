import { useEffect, useRef } from 'react';
import { steadyMs } from '#src/core/clock.ts';

const GUARD_MS = 400;

/**
 * The finger that opened a sheet may still be down. Returns a function that is true while its release must not close
 * the sheet.
 */
export function useOpeningGuard(open: boolean): () => boolean {
  const openedMs = useRef(0);
  useEffect(() => {
    if (open) openedMs.current = steadyMs();
  }, [open]);
  return () => steadyMs() - openedMs.current < GUARD_MS;
}
