import { Suspense, useEffect, useState } from 'react';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import { OptionalPart } from '#src/shell/ui/optional-part.tsx';

const SharedTooltip = lazyPart(async () => (await import('#src/shell/ui/shared-tooltip.tsx')).SharedTooltip);

const DELAY_MS = 1_000;

/** What nobody needs in the first second, so that its code doesn't hold up the page. */
export function LateParts() {
  const [isWanted, setIsWanted] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsWanted(true), DELAY_MS);
    return () => clearTimeout(timer);
  }, []);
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
