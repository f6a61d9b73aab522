// Channels are brought up to date in rounds. Each relay is read by itself, with a cursor of its own, so that one that is
// slow, down or incomplete stands in for no other, and is read from where it was left once it answers again.
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { perfMark } from '#src/core/debug/performance-timeline.ts';
import { channelCursorScope, channelHistoryScope, channelScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { queryChannelPage } from '../store/channel-queries.ts';
import { isReturnVisit } from '#src/core/sync/return-visit.ts';
import { beginSyncActivity } from '#src/core/sync/sync-activity.ts';
import { channelQueryRelays, channelStreamsSignature, unopenedChannels } from './channel-sources.ts';
import { RelayWalk } from './relay-walk.ts';
import { isAhead, joinScopeCursors } from './scope-cursor.ts';
import { loadScopeCursor, resetScopeCursor, updateScopeCursor } from './scope-cursor-store.ts';
import { type Throttle, throttled } from './throttle.ts';
import type { ChannelRoundOptions, ChannelSyncContext } from './types.ts';
import { WrapIntake } from './wrap-intake.ts';

const MESSAGE_COUNT = messageDescriptor({
  id: 'channelSync.messageCount',
  defaultMessage: '{count, plural, one {# message} other {# messages}}',
});

export interface ChannelRound {
  /** The relays have more. */
  readonly more: boolean;
  readonly progressed: boolean;
  /** Messages are missing between others that are here. */
  readonly hasGap: boolean;
  readonly failed: boolean;
  /** Going on would mostly bring wraps that can't be opened. */
  readonly mostlyUnopened: boolean;
}

const INTERRUPTED: ChannelRound = {
  more: true,
  progressed: false,
  hasGap: false,
  failed: false,
  mostlyUnopened: false,
};
const VISIBLE_RING_MS = 1_500;
const BACKGROUND_RING_MS = 5_000;
const ALL_CHANNELS_RING_MS = 60_000;

/** Channels of which this page knows whether the device has something. */
const checkedChannels = new Set<ChannelId>();
const changedChannels = new Set<ChannelId>();
const allChannels = throttled(ALL_CHANNELS_RING_MS, () => {
  announceWireScopes(Array.from(changedChannels, channelScope));
  changedChannels.clear();
});

export function resetChannelRounds(): void {
  for (const memory of [unopenedChannels, checkedChannels, changedChannels]) memory.clear();
}

/** Fails when no relay answered. */
export async function syncChannelRound(
  context: ChannelSyncContext,
  signal: AbortSignal,
  options: ChannelRoundOptions,
): Promise<ChannelRound> {
  const { community, channel } = context;
  const { inBackground } = options;
  const scope = channelScope(channel.idHex);
  const isRoutine = !inBackground && isReturnVisit() && (await loadScopeCursor(channel.idHex)) !== undefined;
  const activity =
    inBackground || isRoutine || !channel.name ? undefined : beginSyncActivity(`#${channel.name}`, { scope });
  const onOpened = (count: number) => activity?.update({ detail: translate(MESSAGE_COUNT, { count }) });
  const intake = new WrapIntake({ community, channel, signal, inBackground, onOpened });
  const throttle = inBackground
    ? backgroundThrottle(channel.idHex)
    : throttled(VISIBLE_RING_MS, () => announceWireScopes([scope]));
  if (!inBackground) perfMark('chan.round start');
  try {
    const streams = channelStreamsSignature(channel);
    const { hadGap, isNew, reopen } = await openChannelCursor(context, streams);
    // Screens say where messages are missing while these are being fetched.
    const noteGap = async () => {
      await updateScopeCursor(channel.idHex, { ...joinScopeCursors(walks.map(({ cursor }) => cursor)), streams });
      announceWireScopes([channelCursorScope(channel.idHex)]);
    };
    const round = {
      context,
      isRoutine: isRoutine && !isNew && !hadGap,
      options,
      signal,
      streams,
      reopen,
      intake,
      throttle,
      noteGap,
    };
    const olderFrom = channelQueryRelays(community);
    const olderOnly = options.olderOnly === true && !isNew && !hadGap;
    let isUncovered = isNew;
    const relays = olderOnly ? olderFrom : community.relays;
    const walks = await Promise.all(relays.map((relay) => RelayWalk.begin(relay, round)));
    await Promise.all(
      walks.map(async (walk) => {
        const { relay } = walk;
        if (!olderOnly || walk.hasGap) await walk.readNewest();
        if (isUncovered && walk.cursor.newest > 0) {
          // Whoever scrolls up now goes on from here. The others may cover something else.
          isUncovered = false;
          await updateScopeCursor(channel.idHex, { ...joinScopeCursors([walk.cursor]), streams });
        }
        if (olderFrom.includes(relay) && !walk.cursor.bridge) await walk.readOlder();
      }),
    );
    if (signal.aborted) return INTERRUPTED;

    const answered = walks.filter(({ isLost }) => !isLost);
    // A relay that has nothing at all says nothing about where the history ends.
    const readToBottom = answered.filter(({ relay, cursor }) => olderFrom.includes(relay) && cursor.newest > 0);
    const exhausted = readToBottom.length > 0 && readToBottom.every(({ cursor }) => cursor.exhausted);
    const covered = joinScopeCursors(walks.map(({ cursor }) => cursor));
    if (answered.length > 0 && !intake.storeFailed) {
      if (isNew) await resetScopeCursor(channel.idHex, streams);
      await updateScopeCursor(channel.idHex, { ...covered, exhausted, reopen: false, streams });
    }
    if (intake.opened > 0) unopenedChannels.delete(channel.idHex);
    else if (intake.unopened > 0) unopenedChannels.add(channel.idHex);
    // Whoever has just arrived must not wait for the unread marks.
    announceWireScopes([channelCursorScope(channel.idHex), ...(isNew ? [scope] : [])]);
    if (answered.length === 0 && intake.opened === 0) throw new Error('channel backfill reached no relay');
    return {
      more: !exhausted || answered.some(({ cursor }) => cursor.bridge !== undefined),
      progressed: walks.some(({ progressed }) => progressed),
      hasGap: Boolean(covered.bridge),
      failed: answered.length < walks.length || intake.storeFailed,
      mostlyUnopened: intake.unopened > intake.opened,
    };
  } finally {
    throttle.flush();
    activity?.end();
  }
}

/** Screens that show the channel hear of it soon, lists of all channels now and then. */
function backgroundThrottle(channelIdHex: ChannelId): Throttle {
  return throttled(BACKGROUND_RING_MS, () => {
    announceWireScopes([channelHistoryScope(channelIdHex)]);
    changedChannels.add(channelIdHex);
    allChannels.ring();
  });
}

/** Gives the channel a cursor for these streams. `reopen` when the device has nothing of the channel, or has lost it. */
async function openChannelCursor(
  { community, channel }: ChannelSyncContext,
  streams: string,
): Promise<{ readonly isNew: boolean; readonly reopen: boolean; readonly hadGap: boolean }> {
  const cursor = await loadScopeCursor(channel.idHex);
  const isKnown = checkedChannels.has(channel.idHex);
  checkedChannels.add(channel.idHex);
  const isEmpty = !isKnown && (await queryChannelPage(community.idHex, channel.idHex, { limit: 1 })).length === 0;
  const reopen = !cursor || isEmpty;
  const isNew = reopen || cursor.streams !== streams || isAhead(cursor, nowSeconds());
  // Until a relay has answered, nobody takes the channel for an empty one.
  if (isNew) await resetScopeCursor(channel.idHex, streams, { reopen: true });
  return { isNew, reopen, hadGap: !isNew && cursor.bridge !== undefined };
}
