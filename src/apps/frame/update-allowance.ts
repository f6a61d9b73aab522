// Each update is sent in the person's name. An app may send some at once, and then one a second.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { steadyMs } from '#src/core/clock.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { SEND_INTERVAL_MS } from './webxdc-api.ts';

const UPDATES_AT_ONCE = 100;
/** Apps count by themselves, when they send. This page may get to it late, and must not refuse what they were allowed. */
const SPARE_UPDATES = 10;

interface Allowance {
  readonly updates: number;
  readonly countedMs: number;
}

/** By the app's origin: closing an app and starting it again gives it no more. */
const allowances = new BoundedMap<string, Allowance>(100);

/** For the app to count on from. */
export const updatesLeft = (appId: string): number => Math.max(0, allowanceOf(appId).updates - SPARE_UPDATES);

/** Fails when the app has sent too many. */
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
