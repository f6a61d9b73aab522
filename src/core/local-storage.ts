// Local storage can be blocked or full, and that must not break the app: reads then find nothing, writes are lost.
import type { Release } from './contracts/release.ts';
import { parseJsonObject } from './shapes.ts';

export function readLocal(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Stores a text, or removes the key if the text is null. Returns false when the storage refused. */
export function writeLocal(key: string, text: string | null): boolean {
  try {
    if (text === null) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}

export function localKeys(prefix: string): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(prefix));
  } catch {
    return [];
  }
}

/** Notifies when another tab has changed a key that begins with `prefix`, or has cleared the storage. */
export function watchOtherTabsLocal(prefix: string, listener: () => void): Release {
  const onStorage = ({ key }: StorageEvent) => {
    if (key === null || key.startsWith(prefix)) listener();
  };
  window.addEventListener('storage', onStorage);
  return () => window.removeEventListener('storage', onStorage);
}

/** The stored JSON object; undefined when there is none or the text isn't an object. */
export function readLocalObject(key: string): Record<string, unknown> | undefined {
  return parseJsonObject(readLocal(key) ?? '');
}
