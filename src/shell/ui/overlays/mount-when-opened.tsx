import { useState, type ReactNode } from 'react';

export interface MountWhenOpenedProps {
  readonly open: boolean;
  readonly children: ReactNode;
}

/** Draws nothing before the first opening, so that its code can wait. From then on the content stays. */
export function MountWhenOpened({ open, children }: MountWhenOpenedProps) {
  const [hasOpened, setHasOpened] = useState(open);
  if (open && !hasOpened) setHasOpened(true);
  return hasOpened && children;
}
