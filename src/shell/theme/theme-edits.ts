// Says when the person picks a theme, so that it travels to the account's other devices. A theme that arrives from
// there, or is only tried on, is no edit.
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { ThemeChoice } from './document-theme.ts';

type ThemeEditListener = (choice: ThemeChoice) => void;

const listeners = new Set<ThemeEditListener>();
/** Picked before anybody listened: whoever carries it to other devices begins after the page. */
let unheard: { readonly choice: ThemeChoice; readonly pubkey: Pubkey | null } | undefined;

export function emitThemeEdit(choice: ThemeChoice): void {
  if (listeners.size === 0) unheard = { choice, pubkey: getActivePubkey() };
  for (const listener of listeners) listener(choice);
}

export function onThemeEdit(listener: ThemeEditListener): Release {
  const own: ThemeEditListener = (choice) => listener(choice);
  listeners.add(own);
  if (unheard?.pubkey === getActivePubkey()) own(unheard.choice);
  unheard = undefined;
  return () => void listeners.delete(own);
}
