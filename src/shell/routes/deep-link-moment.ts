// When an outside link last opened a page. Pages opened that way appear at once, without sliding in.
import { steadyMs } from '#src/core/clock.ts';

const RECENT_MS = 5_000;

let consumedMs = Number.NEGATIVE_INFINITY;

export function markDeepLinkConsumed(): void {
  consumedMs = steadyMs();
}

export const wasRecentDeepLink = (): boolean => steadyMs() - consumedMs < RECENT_MS;
