// The custom emoji of the logged-in account. `CustomEmojisSync` loads them, and components get them through
// `CustomEmojisContext`.
import { replaceEqualDeep } from '@tanstack/react-query';
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { CustomEmojis } from './custom-emojis.ts';

/** Until `CustomEmojisSync` has loaded them. */
const NONE: CustomEmojis = { emojis: [], isLoading: true };

let current = NONE;
const changes = new Listeners();

/** Keeps the known array if nothing has changed: a new one resets open pickers, even during a search. */
export function setOwnCustomEmojis(next: CustomEmojis = NONE): void {
  const known = current;
  current = replaceEqualDeep(known, next);
  if (current === known) return;
  changes.notify();
}

const subscribe = (listener: () => void): Release => changes.subscribe(listener);

export const useOwnCustomEmojis = (): CustomEmojis => useSyncExternalStore(subscribe, () => current);
