// Remembers when an external link last opened a page, because such pages appear without a transition.
import { steadyMs } from '#src/core/clock.ts';

const RECENT_MS = 5_000;

let consumedMs = Number.NEGATIVE_INFINITY;

export function markDeepLinkConsumed(): void {
  consumedMs = steadyMs();
}

export const wasRecentDeepLink = (): boolean => steadyMs() - consumedMs < RECENT_MS;
