// Returning users have most data on their device, and the live subscription brings the rest. So in the first minute,
// relays get no requests that only check for missing data: they are busy enough then, and many of them limit the number
// of requests.
import { useEffect, useState } from 'react';
import { steadyMs } from '../clock.ts';
import { getBootActivePubkey } from '../config/active-account.ts';

const REST_MS = 60_000;

/** Whether the page was opened within the last minute by a user who was already signed in. */
export const isReturnVisit = (): boolean => getBootActivePubkey() !== null && steadyMs() < REST_MS;

/** False during the first minute of a return visit. */
export function useRested(): boolean {
  const [isRested, setRested] = useState(() => !isReturnVisit());
  useEffect(() => {
    if (isRested) return undefined;
    const timer = setTimeout(() => setRested(true), REST_MS - steadyMs());
    return () => clearTimeout(timer);
  }, [isRested]);
  return isRested;
}
