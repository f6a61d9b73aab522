// The language that the person chose on this device; without a choice the browser's preference applies.
import { useSyncExternalStore } from 'react';
import { detectLanguage, isSupportedLanguage } from './languages.ts';

// Stands here and not in core/names, which lies above this folder.
export const LOCALE_STORAGE_KEY = 'ostrel:locale';

/** Undefined until the first question: importing this file reads nothing. */
let choice: string | null | undefined;
// Core has a class for this, and lies above this folder. Here too, one listener that fails leaves the others alone.
const changes = new EventTarget();

function getStoredLocale(): string | null {
  if (choice === undefined) choice = readChoice();
  return choice;
}

export const getEffectiveLocale = (): string => getStoredLocale() ?? detectLanguage();

/** Null leaves the choice to the browser again. */
export function setStoredLocale(code: string | null): void {
  if (code === getStoredLocale()) return;
  choice = code;
  try {
    if (code === null) localStorage.removeItem(LOCALE_STORAGE_KEY);
    else localStorage.setItem(LOCALE_STORAGE_KEY, code);
  } catch {
    // Without storage the choice holds until the page closes.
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
