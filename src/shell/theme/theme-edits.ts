// Notifies when the user chooses a theme, so that it is synced to the account's other devices. Themes that arrive by
// sync or are only previewed don't count.
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { ThemeChoice } from './document-theme.ts';

const edits = new Listeners<[choice: ThemeChoice]>();
/** A choice made before there was a listener, because syncing starts after the page has loaded. */
let unheard: { readonly choice: ThemeChoice; readonly pubkey: Pubkey | null } | undefined;

export function emitThemeEdit(choice: ThemeChoice): void {
  if (edits.size === 0) unheard = { choice, pubkey: getActivePubkey() };
  edits.notify(choice);
}

export function onThemeEdit(listener: (choice: ThemeChoice) => void): Release {
  const release = edits.subscribe(listener);
  if (unheard?.pubkey === getActivePubkey()) listener(unheard.choice);
  unheard = undefined;
  return release;
}
