import { useState } from 'react';
import { useAndroidBack, type ClosableState } from './back-stack.ts';

/** The open state of an overlay that Back closes, unless `staysOpen` returns true. */
export function useBackClosableState(
  { open: given, defaultOpen = false, onOpenChange }: ClosableState,
  staysOpen = () => false,
) {
  const [isOpen, setOpen] = useState(defaultOpen);
  const open = given ?? isOpen;
  const change = (next: boolean) => {
    if (given === undefined) setOpen(next);
    onOpenChange?.(next);
  };
  const onBack = () => {
    if (!staysOpen()) change(false);
    return true;
  };
  useAndroidBack(onBack, open, 'overlay');
  return { open, onOpenChange: change };
}
