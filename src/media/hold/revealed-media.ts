// Media that the reader has asked to see, although it was held back. Lasts until the page is closed.
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';

/** Ids of messages. */
const revealed = new Set<string>();
const changes = new Listeners();

export const isMediaRevealed = (key: string | undefined): boolean => !!key && revealed.has(key);

export function revealMedia(key: string): void {
  if (revealed.has(key)) return;
  if (revealed.size === 0) registerExitReset('revealed media', clearRevealedMedia);
  revealed.add(key);
  changes.notify();
}

export const subscribeMediaReveals = (listener: () => void): Release => changes.subscribe(listener);

export function clearRevealedMedia(): void {
  revealed.clear();
  changes.notify();
}
