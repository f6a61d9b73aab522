import { useState, type ReactNode } from 'react';
import { Confetti } from '#src/personal/sovra/celebration/confetti.tsx';

export interface Celebration {
  /** Whether there has been one since the page was opened. */
  readonly hasBegun: boolean;
  /** Must be rendered anywhere on the page. */
  readonly confetti: ReactNode;
  readonly celebrate: () => void;
}

/** Each celebration renders new confetti. */
export function useCelebration(): Celebration {
  const [count, setCount] = useState(0);
  return {
    hasBegun: count > 0,
    confetti: count > 0 && <Confetti key={count} />,
    celebrate: () => setCount((before) => before + 1),
  };
}
