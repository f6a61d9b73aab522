import { useEffect, useState, type ReactNode } from 'react';
import { hasFirstSign, onFirstSign } from '../gestures/first-sign.ts';
import { SeldomPart } from './seldom-part.tsx';

const REST_MS = 30_000;

/**
 * Around a `lazyPart` that mends or prepares something: it can wait until somebody does anything here. A page that is only
 * looked at has it after a rest, since it must hear of bans, new keys and dissolved communities as well.
 */
export function AfterFirstSign({ children }: { readonly children: ReactNode }) {
  const [isDue, setDue] = useState(hasFirstSign);
  useEffect(() => {
    const start = () => setDue(true);
    const timer = setTimeout(start, REST_MS);
    const stopListening = onFirstSign(start);
    return () => {
      clearTimeout(timer);
      stopListening();
    };
  }, []);
  return isDue && <SeldomPart>{children}</SeldomPart>;
}
