// Whoever comes back has most of it on the device, and the live subscription brings the rest. What is only looked through
// once more leaves the relays alone in the first minute: they have enough to answer then, and many of them count.
import { useEffect, useState } from 'react';
import { steadyMs } from '../clock.ts';
import { getBootActivePubkey } from '../config/active-account.ts';

const REST_MS = 60_000;

/** The page was opened a moment ago by somebody who is at home on this device. */
export const isReturnVisit = (): boolean => getBootActivePubkey() !== null && steadyMs() < REST_MS;

/** False for as long as it is such a visit. */
export function useRested(): boolean {
  const [isRested, setRested] = useState(() => !isReturnVisit());
  useEffect(() => {
    if (isRested) return undefined;
    const timer = setTimeout(() => setRested(true), REST_MS - steadyMs());
    return () => clearTimeout(timer);
  }, [isRested]);
  return isRested;
}
