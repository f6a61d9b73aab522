'use no memo';

import { Suspense, useEffect, useState } from 'react';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { OptionalPart } from '#src/shell/ui/parts/optional-part.tsx';

const SharedTooltip = lazyPart(
  'page',
  async () => (await import('#src/shell/ui/overlays/shared-tooltip.tsx')).SharedTooltip,
);

/** Renders tooltips. Loaded when the pointer or focus first reaches an element that has one. */
export function LateParts() {
  const [isWanted, setIsWanted] = useState(false);
  useEffect(() => {
    if (isWanted) return undefined;
    const stop = new AbortController();
    const check = ({ target }: Event) => {
      if (target instanceof Element && target.closest('[data-tip]')) setIsWanted(true);
    };
    for (const type of ['pointerover', 'focusin']) {
      document.addEventListener(type, check, { capture: true, passive: true, signal: stop.signal });
    }
    return () => stop.abort();
  }, [isWanted]);
  return (
    isWanted && (
      <OptionalPart>
        <Suspense>
          <SharedTooltip />
        </Suspense>
      </OptionalPart>
    )
  );
}
