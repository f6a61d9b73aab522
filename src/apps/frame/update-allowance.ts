// Each update is sent in the user's name. An app may send a number of them immediately, and then one per second.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { steadyMs } from '#src/core/clock.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { SEND_INTERVAL_MS } from './webxdc-api.ts';

const UPDATES_AT_ONCE = 100;
/**
 * Apps also count, at the time of sending. The page may handle their updates later, and must not reject what they were
 * allowed to send.
 */
const SPARE_UPDATES = 10;

interface Allowance {
  readonly updates: number;
  readonly countedMs: number;
}

/** By the app's origin, so that restarting an app doesn't reset its limit. */
const allowances = new BoundedMap<string, Allowance>(100);

/** The starting value for the app's own count. */
export const updatesLeft = (appId: string): number => Math.max(0, allowanceOf(appId).updates - SPARE_UPDATES);

/** Throws when the app has sent too many. */
export function takeUpdate(appId: string): void {
  registerExitReset('mini-app updates', () => allowances.clear());
  const { countedMs, updates } = allowanceOf(appId);
  if (updates < 1) throw new Error('Only one update a second can be sent');
  allowances.renew(appId, { updates: updates - 1, countedMs });
}

function allowanceOf(appId: string): Allowance {
  const countedMs = steadyMs();
  const most = UPDATES_AT_ONCE + SPARE_UPDATES;
  const known = allowances.get(appId);
  const updates = known ? known.updates + (countedMs - known.countedMs) / SEND_INTERVAL_MS : most;
  return { updates: Math.min(most, updates), countedMs };
}
