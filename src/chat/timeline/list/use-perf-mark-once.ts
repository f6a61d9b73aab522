import { useEffect, useRef } from 'react';
import { perfMark } from '#src/core/debug/performance-timeline.ts';

/** Notes a milestone the first time that it is reached while the component lives. */
export function usePerfMarkOnce(label: string, reached: boolean, detail?: string): void {
  const isMarked = useRef(false);
  useEffect(() => {
    if (!reached || isMarked.current) return;
    isMarked.current = true;
    perfMark(label, detail);
  }, [label, reached, detail]);
}
