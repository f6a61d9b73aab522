// The custom emoji of the signed-in account. `CustomEmojisSync` brings them, and everything that shows or offers emoji
// gets them through `CustomEmojisContext`.
import { replaceEqualDeep } from '@tanstack/react-query';
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import type { CustomEmojis } from './custom-emojis.ts';

const NONE: CustomEmojis = { emojis: [], isLoading: false };

let current = NONE;
const listeners = new Set<() => void>();

/** The same emoji stay the same list: an open picker begins anew with another, and somebody may be searching in it. */
export function setOwnCustomEmojis(next: CustomEmojis = NONE): void {
  const known = current;
  current = replaceEqualDeep(known, next);
  if (current === known) return;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): Release {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export const useOwnCustomEmojis = (): CustomEmojis => useSyncExternalStore(subscribe, () => current);
