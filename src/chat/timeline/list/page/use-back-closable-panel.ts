import { useState } from 'react';
import { useAndroidBack } from '#src/shell/gestures/back-stack.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';

/** A side panel that lies over the page on narrow screens, where Back closes it. Another key finds it closed. */
export function useBackClosablePanel(key: string, mustClose: boolean): [boolean, (open: boolean) => void] {
  const [openKey, setOpenKey] = useState<string>();
  const isDesktop = useIsDesktop();
  const open = openKey === key && !mustClose;
  if (openKey !== undefined && !open) setOpenKey(undefined);
  useAndroidBack(
    () => {
      setOpenKey(undefined);
      return true;
    },
    open && !isDesktop,
    'overlay',
  );
  return [open, (next) => setOpenKey(next ? key : undefined)];
}
