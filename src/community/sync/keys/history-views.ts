// Read access to earlier epochs of channels that others have granted to this account. Held in memory for building
// channel lists, and stored on the device.
import { hexToBytes } from '@noble/hashes/utils.js';
import { type ChannelId, type CommunityId, isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { HISTORY_VIEWS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { Listeners } from '#src/core/listeners.ts';
import { parseEpoch } from '#src/community/protocol/keys/key-info.ts';
import type { Epoch, StreamKey } from '#src/community/protocol/types.ts';
import type { HistoryView } from '#src/community/protocol/blobs/key-blobs.ts';

/** Keys have the form "<community>:<channel>:<epoch>". */
const views = new Map<string, HistoryView>();
const listeners = new Listeners();
let version = 0;
let loading: Promise<void> | undefined;

/** Resolves when the stored views have been loaded. `historyViewsOf` needs that. `store` must encrypt its values. */
export function loadHistoryViews(store: KvStore): Promise<void> {
  registerExitReset('history views', forgetAll);
  if (loading) return loading;
  const load = store.list({ prefix: HISTORY_VIEWS_PREFIX }).then(
    (entries) => {
      if (loading !== load) return; // the user has logged out in the meantime
      for (const { key, value } of entries) {
        const name = key.slice(HISTORY_VIEWS_PREFIX.length);
        if (!views.has(name) && isHistoryView(value)) views.set(name, value);
      }
      announce();
    },
    () => void (loading = undefined), // the next call tries again
  );
  loading = load;
  return load;
}

export async function storeHistoryView(
  store: KvStore,
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  epoch: Epoch,
  view: HistoryView,
): Promise<void> {
  await loadHistoryViews(store);
  const name = `${communityIdHex}:${channelIdHex}:${epoch}`;
  views.set(name, view);
  announce();
  await store.set(HISTORY_VIEWS_PREFIX + name, view).catch(() => undefined); // it can be received again
}

/** Newest epoch first. */
export function historyViewsOf(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
): { readonly epoch: Epoch; readonly view: HistoryView }[] {
  const prefix = `${communityIdHex}:${channelIdHex}:`;
  return [...views]
    .flatMap(([name, view]) => {
      const epoch = name.startsWith(prefix) ? parseEpoch(name.slice(prefix.length)) : undefined;
      return epoch === undefined ? [] : { epoch, view };
    })
    .toSorted((a, b) => (a.epoch < b.epoch ? 1 : -1));
}

export async function forgetHistoryViews(store: KvStore, communityIdHex: CommunityId): Promise<void> {
  await loadHistoryViews(store);
  const names = [...views.keys()].filter((name) => name.startsWith(`${communityIdHex}:`));
  for (const name of names) views.delete(name);
  announce();
  await Promise.allSettled(names.map((name) => store.delete(HISTORY_VIEWS_PREFIX + name)));
}

export const subscribeHistoryViews = (listener: () => void): Release => listeners.subscribe(listener);

/** Changes with every update. */
export const historyViewsVersion = (): number => version;

export const historyViewStreamKey = (view: HistoryView): StreamKey => ({
  pk: view.address as Pubkey,
  convKey: hexToBytes(view.convKey),
  restricted: true,
});

function isHistoryView(value: unknown): value is HistoryView {
  if (typeof value !== 'object' || value === null) return false;
  const { address, convKey } = value as Partial<HistoryView>;
  return isHex64(address) && isHex64(convKey);
}

function announce(): void {
  version++;
  listeners.notify();
}

function forgetAll(): void {
  loading = undefined;
  views.clear();
  announce();
}
