import { useState, type ReactNode } from 'react';
import { Confetti } from '#src/personal/sovra/celebration/confetti.tsx';

export interface Celebration {
  /** Has there been one since the page opened? */
  readonly hasBegun: boolean;
  /** To be drawn anywhere on the page. */
  readonly confetti: ReactNode;
  readonly celebrate: () => void;
}

/** Each celebration throws confetti anew. */
export function useCelebration(): Celebration {
  const [count, setCount] = useState(0);
  return {
    hasBegun: count > 0,
    confetti: count > 0 && <Confetti key={count} />,
    celebrate: () => setCount((before) => before + 1),
  };
}
