import { useEffect, useRef, useState } from 'react';
import { copyOrTell } from '#src/shell/ui/copy-or-tell.ts';

const SHOWN_MS = 1_500;

/** Copies a text and says so for a moment. */
export function useCopied(text: string): { readonly isCopied: boolean; readonly copy: () => void } {
  const [isCopied, setIsCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const show = () => {
    clearTimeout(timer.current);
    setIsCopied(true);
    timer.current = setTimeout(() => setIsCopied(false), SHOWN_MS);
  };
  return { isCopied, copy: () => void copyOrTell(text).then((isDone) => isDone && show()) };
}
