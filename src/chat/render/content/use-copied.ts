'use no memo';

import { lazyModule } from '#src/core/waves.ts';
import { useBriefly } from '#src/shell/ui/use-briefly.ts';

const loadCopying = lazyModule('page', () => import('#src/shell/ui/toasts/copy-or-toast.ts'));

const SHOWN_MS = 1_500;

/** Copies a text and confirms it for a moment. */
export function useCopied(text: string): { readonly isCopied: boolean; readonly copy: () => void } {
  const [isCopied = false, setCopied] = useBriefly<boolean>(SHOWN_MS);
  const copy = async () => {
    const { copyOrToast } = await loadCopying();
    if (await copyOrToast(text)) setCopied(true);
  };
  return { isCopied, copy: () => void copy() };
}
