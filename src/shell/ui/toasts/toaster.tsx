'use no memo';

import { useEffect, useState } from 'react';
import { lazyPart } from '../parts/lazy-part.tsx';
import { SeldomPart } from '../parts/seldom-part.tsx';
import { watchWaitingToasts } from './toast.ts';

/** Loaded lazily because most visits show no toast. */
const ToasterView = lazyPart('page', async () => (await import('./toaster-view.tsx')).default);

/** Mounted once near the root. Loads the code that renders toasts when there is a first one. */
export function Toaster() {
  const [isWanted, setIsWanted] = useState(false);
  useEffect(() => watchWaitingToasts(() => setIsWanted(true)), []);
  return (
    isWanted && (
      // The next toast tries again and includes those still waiting.
      <SeldomPart onFailure={() => setIsWanted(false)}>
        <ToasterView />
      </SeldomPart>
    )
  );
}
