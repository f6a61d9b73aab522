// Local storage can be blocked or full, and nothing here may fail for it: reads then find nothing, writes are lost.
import type { Release } from './contracts/release.ts';
import { parseJsonObject } from './shapes.ts';

export function readLocal(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Stores a text, or removes the key. False when the storage refused. */
export function writeLocal(key: string, text: string | null): boolean {
  try {
    if (text === null) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}

/** The keys that begin with `prefix`. */
export function localKeys(prefix: string): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(prefix));
  } catch {
    return [];
  }
}

/** Calls back when another tab has changed a key that begins with `prefix`, or has cleared the storage. */
export function watchOtherTabsLocal(prefix: string, listener: () => void): Release {
  const onStorage = ({ key }: StorageEvent) => {
    if (key === null || key.startsWith(prefix)) listener();
  };
  window.addEventListener('storage', onStorage);
  return () => window.removeEventListener('storage', onStorage);
}

/** The stored JSON object; nothing when there is none or the text holds anything else. */
export function readLocalObject(key: string): Record<string, unknown> | undefined {
  return parseJsonObject(readLocal(key) ?? '');
}
