// Logged-out users answer an invite first and get an account afterwards. The tab stores the answer meanwhile, so that
// nobody is asked twice.
import { useEffect, useState } from 'react';
import { ACCEPTED_INVITE_KEY } from '#src/core/names/storage-keys.ts';

/** Whether this invite has been accepted, also before a reload. Reset when the user leaves its page. */
export function useAcceptedInvite(naddr: string): readonly [isAccepted: boolean, accept: () => void] {
  const [isAccepted, setIsAccepted] = useState(() => read() === naddr);
  useEffect(
    () => () => {
      // Logging in unmounts the component too, but stays on the page.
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
    // After a reload, the invite asks again.
  }
}
