// The user's spam settings on this device.
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { DEFAULT_SPAM_POLICY, type SpamPolicy } from '#src/community/sync/rows/spam/spam-policy.ts';

let currentPolicy = DEFAULT_SPAM_POLICY;
const changes = new Listeners();

export const getSpamPolicy = (): SpamPolicy => currentPolicy;

export function setSpamPolicy(policy: SpamPolicy): void {
  if (policy === currentPolicy) return;
  currentPolicy = policy;
  changes.notify();
}

export const subscribeSpamPolicy = (listener: () => void): Release => changes.subscribe(listener);
