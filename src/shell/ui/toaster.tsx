import { lazy, Suspense, useEffect, useState } from 'react';

const ToasterView = lazy(() => import('./toaster-view.tsx'));

const LOAD_DELAY_MS = 1_000;

/** Stands once near the root. It loads what draws toasts after the page has appeared, and so before most networks fail. */
export function Toaster() {
  const [wanted, setWanted] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setWanted(true), LOAD_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);
  return wanted && <Suspense>{<ToasterView />}</Suspense>;
}
