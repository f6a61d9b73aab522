import { useState } from 'react';
import { useAndroidBack, type ClosableState } from './back-stack.ts';

/** The open state of an overlay that Back closes. */
export function useBackClosableState({ open: given, defaultOpen = false, onOpenChange }: ClosableState) {
  const [isOpen, setOpen] = useState(defaultOpen);
  const open = given ?? isOpen;
  const change = (next: boolean) => {
    if (given === undefined) setOpen(next);
    onOpenChange?.(next);
  };
  const close = () => {
    change(false);
    return true;
  };
  useAndroidBack(close, open, 'overlay');
  return { open, onOpenChange: change };
}
