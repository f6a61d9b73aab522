import { useState, type ReactNode } from 'react';

export interface MountWhenOpenedProps {
  readonly open: boolean;
  readonly children: ReactNode;
}

/** Renders nothing until it is first opened, so that its code can load later. Afterwards the content stays mounted. */
export function MountWhenOpened({ open, children }: MountWhenOpenedProps) {
  const [hasOpened, setHasOpened] = useState(open);
  if (open && !hasOpened) setHasOpened(true);
  return hasOpened && children;
}
