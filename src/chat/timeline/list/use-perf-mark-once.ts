import { useEffect, useRef } from 'react';
import { perfMark } from '#src/core/debug/performance-timeline.ts';

/** Records a performance milestone the first time it is reached during the component's life. */
export function usePerfMarkOnce(label: string, reached: boolean, detail?: string): void {
  const isMarked = useRef(false);
  useEffect(() => {
    if (!reached || isMarked.current) return;
    isMarked.current = true;
    perfMark(label, detail);
  }, [label, reached, detail]);
}
