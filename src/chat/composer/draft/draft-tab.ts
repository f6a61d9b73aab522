import { randomId } from '#src/accounts/signers/random-id.ts';
import { DRAFT_TAB_KEY } from '#src/core/names/storage-keys.ts';
import { draftTabLock } from '#src/core/names/locks.ts';
import { holdTabLock } from '#src/core/publish/tab-locks.ts';

let known: string | undefined;

/** A name for this tab that survives a reload. While the tab is open, it holds a lock of that name. */
export function draftTab(): string {
  if (known) return known;
  const name = (known = takeName() ?? randomId());
  holdTabLock(draftTabLock(name), new Promise(() => {}));
  globalThis.addEventListener?.('pagehide', () => leaveName(name));
  return name;
}

/**
 * The name is removed from session storage while in use: duplicating a tab copies its storage, and the copy must not
 * take the same name.
 */
function takeName(): string | undefined {
  try {
    const name = sessionStorage.getItem(DRAFT_TAB_KEY) ?? undefined;
    sessionStorage.removeItem(DRAFT_TAB_KEY);
    return name;
  } catch {
    return undefined;
  }
}

function leaveName(name: string): void {
  try {
    sessionStorage.setItem(DRAFT_TAB_KEY, name);
  } catch {
    // The next page then adopts the draft as that of a closed tab.
  }
}
