// Somebody who is signed out answers an invite first and gets an account afterwards. The tab keeps the answer meanwhile,
// so that nobody is asked twice.
import { useEffect, useState } from 'react';
import { ACCEPTED_INVITE_KEY } from '#src/core/names/storage-keys.ts';

/** Whether this invite has been accepted, also before a reload; it holds until its page is left. */
export function useAcceptedInvite(naddr: string): readonly [isAccepted: boolean, accept: () => void] {
  const [isAccepted, setIsAccepted] = useState(() => read() === naddr);
  useEffect(
    () => () => {
      // The page is also drawn anew when somebody is signed in.
      if (!window.location.pathname.includes(naddr)) write(null);
    },
    [naddr],
  );
  const accept = () => {
    write(naddr);
    setIsAccepted(true);
  };
  return [isAccepted, accept];
}

function read(): string | null {
  try {
    return sessionStorage.getItem(ACCEPTED_INVITE_KEY);
  } catch {
    return null;
  }
}

function write(naddr: string | null): void {
  try {
    if (naddr === null) sessionStorage.removeItem(ACCEPTED_INVITE_KEY);
    else sessionStorage.setItem(ACCEPTED_INVITE_KEY, naddr);
  } catch {
    // After a reload the invite asks again.
  }
}
