import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelCursorScope } from '#src/core/names/wire-scopes.ts';
import { LEAST_PAGE } from '#src/core/relay/read-in-pages.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { filterUnseenPlaneWraps } from '../store/seen-wraps.ts';
import { liveContexts } from './channel-contexts.ts';
import { noteScopeHole } from './update-scope-cursor.ts';
import { resumeHistories } from './resume-histories.ts';

/** Call this when messages up to this second may be missing. Fetches them immediately. */
export async function noteGap(channelIds: readonly ChannelId[], untilSecs: number): Promise<void> {
  await Promise.all(channelIds.map((channelId) => noteScopeHole(channelId, untilSecs)));
  await resumeHistories(channelIds);
  announceWireScopes(channelIds.map(channelCursorScope));
}

/**
 * Relays return the newest events first, up to their own limits. If a long answer doesn't reach the known messages,
 * these channels are read individually; by default the visible ones.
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
