// Says when the person picks a theme, so that it travels to the account's other devices. A theme that arrives from
// there, or is only tried on, is no edit.
import type { Release } from '#src/core/contracts/release.ts';
import type { ThemeChoice } from './document-theme.ts';

type ThemeEditListener = (choice: ThemeChoice) => void;

const listeners = new Set<ThemeEditListener>();

export function emitThemeEdit(choice: ThemeChoice): void {
  for (const listener of listeners) listener(choice);
}

export function onThemeEdit(listener: ThemeEditListener): Release {
  const own: ThemeEditListener = (choice) => listener(choice);
  listeners.add(own);
  return () => void listeners.delete(own);
}
