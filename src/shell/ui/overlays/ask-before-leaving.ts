import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { readLocal } from '#src/core/local-storage.ts';
import { ACTIVE_PUBKEY_KEY } from '#src/core/names/storage-keys.ts';

/** While `isHeld` returns true, the browser asks the user before it leaves the page. */
export function askBeforeLeaving(isHeld: () => boolean): Release {
  // The desktop app would not ask, but silently refuse to close its window.
  if (isDesktopShell()) return () => {};
  const stop = new AbortController();
  const options = { capture: true, signal: stop.signal };
  // A link to another app, such as the signer that has to approve the form, doesn't leave the page. Browsers still fire
  // `beforeunload` for it.
  let opensApp = false;
  const onClick = ({ target }: MouseEvent) => {
    const link = target instanceof Element ? target.closest('a') : null;
    opensApp = link !== null && !link.protocol.startsWith('http');
  };
  const onLeave = (event: BeforeUnloadEvent) => {
    // After a logout in another tab, this page must reload without asking.
    const isLoggedOut = readLocal(ACTIVE_PUBKEY_KEY) !== getActivePubkey();
    if (isHeld() && !opensApp && !isLoggedOut) event.preventDefault();
    opensApp = false;
  };
  window.addEventListener('click', onClick, options);
  window.addEventListener('beforeunload', onLeave, options);
  return () => stop.abort();
}
