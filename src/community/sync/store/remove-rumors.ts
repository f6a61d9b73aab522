// Removes rumors from the stores of communities: on request, when their author is blocked, or when they have expired.
import { redactEvent } from '#src/core/blocklist/redact-event.ts';
import { isClockMeasured, nowSeconds, steadyMs } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { QueryOptions, RumorStore } from '#src/core/contracts/store.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { channelScope, communityMentionsScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { lazyModule } from '#src/core/waves.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { APP_DATA_KIND, APP_STATE_KIND, PLANE_RUMOR_KINDS } from '#src/community/protocol/kinds.ts';
import { CHANNEL_MESSAGE_KINDS, CHANNEL_SIDE_KINDS, REDACTION_KEEP_TAGS } from './channel-kinds.ts';
import { channelOf, communityStore } from './community-store.ts';
import { forgetKeptPlanes } from './kept-planes.ts';
import { bumpStoreRevision } from './store-revision.ts';

const loadTextRemovals = lazyModule('page', () => import('./text-removals.ts'));

const SWEEP_INTERVAL_MS = 21_600_000;
const SWEEP_DELAY_MS = 10_000;
const SWEEP_IDLE_TIMEOUT_MS = 5_000;
const SWEEP_PAGE = 1000;
const MAX_SWEEP_PAGES = 20;
const EXPIRING_KINDS = [...CHANNEL_MESSAGE_KINDS, ...CHANNEL_SIDE_KINDS, APP_DATA_KIND, APP_STATE_KIND];

const sweptMs = new Map<CommunityId, number>();

/** Rejects if the device couldn't remove them. */
export async function removeStoredRumors(communityIdHex: CommunityId, ids: readonly string[]): Promise<void> {
  if (ids.length === 0) return;
  const store = communityStore(communityIdHex);
  try {
    const removed = await store.query([{ ids }]);
    await store.remove([{ ids }]);
    await (await loadTextRemovals()).forgetTexts(communityIdHex, removed);
  } finally {
    forgetKeptPlanes(communityIdHex);
    bumpStoreRevision(communityIdHex);
  }
}

/**
 * Removes everything that an author has written from a community's store, and leaves placeholders for messages.
 * Resolves to what was removed.
 */
export async function stripAuthorFromStore(communityIdHex: CommunityId, author: Pubkey): Promise<Rumor[]> {
  const store = communityStore(communityIdHex);
  try {
    const written = await store.query([{ authors: [author] }]);
    const removed = written.filter((event) => !PLANE_RUMOR_KINDS.has(event.kind) && saysSomething(event));
    if (removed.length === 0) return [];
    await store.remove([{ ids: removed.map(({ id }) => id) }]);
    const stubs = removed.filter(({ kind }) => CHANNEL_MESSAGE_KINDS.includes(kind));
    await Promise.all(stubs.map((event) => store.event(redactEvent(event, REDACTION_KEEP_TAGS))));
    await (await loadTextRemovals()).forgetTexts(communityIdHex, removed);
    return removed;
  } finally {
    bumpStoreRevision(communityIdHex);
  }
}

const saysSomething = ({ content, tags }: Rumor): boolean =>
  content !== '' || tags.some(([name = '']) => !REDACTION_KEEP_TAGS.has(name));

/** Removes expired rumors, at most every six hours. Resolves to their number. */
export async function sweepExpiredRumors(communityIdHex: CommunityId, { signal }: QueryOptions = {}): Promise<number> {
  // With a wrong clock, they may not have expired yet, and they aren't fetched again.
  if (!isClockMeasured()) return 0;
  const lastMs = sweptMs.get(communityIdHex);
  if (lastMs !== undefined && steadyMs() - lastMs < SWEEP_INTERVAL_MS) return 0;
  registerExitReset('expiry sweeps', () => sweptMs.clear());
  sweptMs.set(communityIdHex, steadyMs());
  const store = communityStore(communityIdHex);
  const scopes = new Set<string>();
  let count = 0;
  try {
    for await (const events of pagesOf(store, signal)) {
      const expired = events.filter(({ tags }) => isExpired(tags, nowSeconds()));
      await removeStoredRumors(
        communityIdHex,
        expired.map(({ id }) => id),
      );
      count += expired.length;
      for (const event of expired) scopes.add(channelScope(channelOf(event) ?? ''));
      if (expired.length > 0) scopes.add(communityMentionsScope(communityIdHex));
    }
  } finally {
    if (signal?.aborted) sweptMs.delete(communityIdHex);
    announceWireScopes(scopes);
  }
  return count;
}

/** Schedules a sweep for an idle moment. Releasing it also aborts a running sweep. */
export function scheduleExpirySweep(communityIdHex: CommunityId): Release {
  const abort = new AbortController();
  const sweep = () => void sweepExpiredRumors(communityIdHex, { signal: abort.signal }).catch(() => {}); // The next one removes the rest.
  const timer = setTimeout(() => {
    if (typeof requestIdleCallback !== 'function') return sweep();
    const request = requestIdleCallback(sweep, { timeout: SWEEP_IDLE_TIMEOUT_MS });
    abort.signal.addEventListener('abort', () => cancelIdleCallback(request));
  }, SWEEP_DELAY_MS);
  return () => {
    clearTimeout(timer);
    abort.abort();
  };
}

/** Newest first. Each page contains its last second completely. */
async function* pagesOf(store: RumorStore, signal?: AbortSignal): AsyncGenerator<Rumor[]> {
  const filter = { kinds: EXPIRING_KINDS };
  let until: number | undefined;
  for (let page = 0; page < MAX_SWEEP_PAGES; page++) {
    const span = until === undefined ? {} : { until };
    const events = await store.query([{ ...filter, ...span, limit: SWEEP_PAGE }], { signal });
    const oldest = events.at(-1)?.created_at;
    if (oldest === undefined || events.length < SWEEP_PAGE) {
      yield events;
      return;
    }
    const lastSecond = await store.query([{ ...filter, since: oldest, until: oldest }], { signal });
    yield [...events.filter(({ created_at }) => created_at > oldest), ...lastSecond];
    until = oldest - 1;
  }
}
