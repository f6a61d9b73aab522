import { addressesIn, fitPushWatchesToLimits } from '../watches/fit-push-watches.ts';
import { carryOverUnreadyPlanes, clearLastPushSet, readLastPushSet, writeLastPushSet } from './last-push-set.ts';
import { readPushChoice, writePushChoice } from './push-choice.ts';
import type { IsCurrent, PushSync, PushSyncRequest, PushSyncResult } from './types.ts';

const NOTHING_DONE: PushSyncResult = { completed: false, activated: false, dropped: 0 };

/** Brings one backend up to date. Only the newest request completes. */
export async function syncPushWatches(request: PushSyncRequest, isCurrent: IsCurrent): Promise<PushSyncResult> {
  if (request.kind === 'sync') {
    return register(request, isCurrent).catch((error: unknown) => {
      // An outdated request hasn't failed.
      if (isCurrent()) throw error;
      return NOTHING_DONE;
    });
  }
  // Clear the local record even if the backend can't be reached.
  clearLastPushSet();
  await request.target.clear();
  return { completed: true, activated: false, dropped: 0 };
}

async function register(sync: PushSync, isCurrent: IsCurrent): Promise<PushSyncResult> {
  const { gestureSubscription, planes, prepareConfig, pubkey, specs, target } = sync;
  if (!sync.notificationSettingsReady) return NOTHING_DONE;
  const watches = carryOverUnreadyPlanes(specs, readLastPushSet(pubkey), planes);
  const choice = readPushChoice(pubkey);
  const chosen = new Set(choice?.addresses);
  let lastRead: ReadonlyMap<string, number> | undefined;
  const { dropped, subscriptions } = fitPushWatchesToLimits(watches, target.limits, (address) => {
    if (chosen.has(address)) return Number.MAX_SAFE_INTEGER;
    lastRead ??= sync.lastRead();
    return lastRead.get(address) ?? 0;
  });
  if (dropped > 0) {
    console.warn(`[push] ${dropped} subscription(s) exceed the ${target.kind} limit and were not registered whole`);
  }
  if (!(await target.set(subscriptions, isCurrent, gestureSubscription)) || !isCurrent()) return NOTHING_DONE;
  writeLastPushSet(pubkey, watches);
  if (dropped > 0) {
    const addresses = subscriptions.flatMap(({ filters }) => filters.flatMap(addressesIn));
    writePushChoice(pubkey, [...new Set(addresses)], choice?.atMs);
  }
  if (await target.activate(prepareConfig, isCurrent)) return { completed: true, activated: true, dropped };
  if (!isCurrent()) return NOTHING_DONE;
  throw new Error(
    "The previous account's push endpoint could not be retired safely. Disable and re-enable notifications to retry.",
  );
}
