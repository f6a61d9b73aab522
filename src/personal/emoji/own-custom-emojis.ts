// The custom emoji of the signed-in account. `CustomEmojisSync` brings them, and everything that shows or offers emoji
// gets them through `CustomEmojisContext`.
import { replaceEqualDeep } from '@tanstack/react-query';
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { CustomEmojis } from './custom-emojis.ts';

/** Until `CustomEmojisSync` has looked. */
const NONE: CustomEmojis = { emojis: [], isLoading: true };

let current = NONE;
const changes = new Listeners();

/** The same emoji stay the same list: an open picker begins anew with another, and somebody may be searching in it. */
export function setOwnCustomEmojis(next: CustomEmojis = NONE): void {
  const known = current;
  current = replaceEqualDeep(known, next);
  if (current === known) return;
  changes.notify();
}

const subscribe = (listener: () => void): Release => changes.subscribe(listener);

export const useOwnCustomEmojis = (): CustomEmojis => useSyncExternalStore(subscribe, () => current);
