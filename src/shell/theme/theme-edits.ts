// Says when the person picks a theme, so that it travels to the account's other devices. A theme that arrives from
// there, or is only tried on, is no edit.
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { ThemeChoice } from './document-theme.ts';

const edits = new Listeners<[choice: ThemeChoice]>();
/** Picked before anybody listened: whoever carries it to other devices begins after the page. */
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
