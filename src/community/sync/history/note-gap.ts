import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelCursorScope } from '#src/core/names/wire-scopes.ts';
import { LEAST_PAGE } from '#src/core/relay/read-in-pages.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { filterUnseenPlaneWraps } from '../store/seen-wraps.ts';
import { liveContexts } from './channel-contexts.ts';
import { noteScopeHole } from './scope-cursor-store.ts';
import { resumeHistory } from './unfinished-histories.ts';

/** Messages up to this second may be missing: they are fetched at once. */
export async function noteGap(channelIds: readonly ChannelId[], untilSecs: number): Promise<void> {
  await Promise.all(
    channelIds.map(async (channelId) => {
      await noteScopeHole(channelId, untilSecs);
      await resumeHistory(channelId);
    }),
  );
  announceWireScopes(channelIds.map(channelCursorScope));
}

/**
 * Relays send the newest events first and stop at limits of their own. When a long answer doesn't reach down to what is
 * known, these channels are read by themselves; without any, those on the screen.
 */
export async function noteStoredWraps(
  wraps: readonly NostrEvent[],
  channelIds: readonly ChannelId[] = [...liveContexts.keys()],
): Promise<void> {
  if (wraps.length < LEAST_PAGE || channelIds.length === 0) return;
  if ((await filterUnseenPlaneWraps(wraps)).length < wraps.length) return;
  const oldestSecs = wraps.reduce((oldest, { created_at }) => Math.min(oldest, created_at), Infinity);
  await noteGap(channelIds, oldestSecs - 1);
}
