import { useEffect, useState } from 'react';
import { lazyPart } from '../parts/lazy-part.tsx';
import { SeldomPart } from '../parts/seldom-part.tsx';
import { watchWaitingToasts } from './toast.ts';

/** Most visits see no toast. */
const ToasterView = lazyPart('page', async () => (await import('./toaster-view.tsx')).default);

/** Stands once near the root. What draws toasts is loaded for the first of them. */
export function Toaster() {
  const [isWanted, setIsWanted] = useState(false);
  useEffect(() => watchWaitingToasts(() => setIsWanted(true)), []);
  return (
    isWanted && (
      // The next toast tries again, and brings those that wait.
      <SeldomPart onFailure={() => setIsWanted(false)}>
        <ToasterView />
      </SeldomPart>
    )
  );
}
