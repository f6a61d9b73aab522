// The language that the user has chosen on this device. Without a choice, the browser's preference applies.
import { useSyncExternalStore } from 'react';
import { detectLanguage, isSupportedLanguage } from './languages.ts';

// Defined here because core/names may not be imported: core builds on this folder.
export const LOCALE_STORAGE_KEY = 'ostrel:locale';

/** Undefined until it is first needed, because importing this file must not read anything. */
let choice: string | null | undefined;
// An `EventTarget`, because the class for listeners is in core, which builds on this folder. Here too, a listener that
// throws doesn't affect the others.
const changes = new EventTarget();

function getStoredLocale(): string | null {
  if (choice === undefined) choice = readChoice();
  return choice;
}

export const getEffectiveLocale = (): string => getStoredLocale() ?? detectLanguage();

/** Null returns to the browser's preference. */
export function setStoredLocale(code: string | null): void {
  if (code === getStoredLocale()) return;
  choice = code;
  try {
    if (code === null) localStorage.removeItem(LOCALE_STORAGE_KEY);
    else localStorage.setItem(LOCALE_STORAGE_KEY, code);
  } catch {
    // Without storage, the choice lasts until the page is closed.
  }
  changes.dispatchEvent(new Event('change'));
}

/** Calls back when the choice or the browser's preference changes. */
export function subscribeLocale(listener: () => void): () => void {
  changes.addEventListener('change', listener);
  window.addEventListener('languagechange', listener);
  return () => {
    changes.removeEventListener('change', listener);
    window.removeEventListener('languagechange', listener);
  };
}

export const useStoredLocale = (): string | null => useSyncExternalStore(subscribeLocale, getStoredLocale);
export const useEffectiveLocale = (): string => useSyncExternalStore(subscribeLocale, getEffectiveLocale);

function readChoice(): string | null {
  try {
    const stored = localStorage.getItem(LOCALE_STORAGE_KEY);
    return isSupportedLanguage(stored) ? stored : null;
  } catch {
    return null;
  }
}
