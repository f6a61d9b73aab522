'use no memo';

import { useEffect, useRef, useState } from 'react';
import { lazyModule } from '#src/core/waves.ts';

const loadCopying = lazyModule('page', () => import('#src/shell/ui/toasts/copy-or-tell.ts'));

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
  const copy = async () => {
    const { copyOrTell } = await loadCopying();
    if (await copyOrTell(text)) show();
  };
  return { isCopied, copy: () => void copy() };
}
