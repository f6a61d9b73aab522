// Updates channels in rounds. Each relay is read separately with its own cursor, so that a slow, unreachable or
// incomplete one doesn't affect others, and continues where it stopped.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { perfMark } from '#src/core/debug/performance-timeline.ts';
import { channelCursorScope, channelHistoryScope, channelScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes, flushWireScopes } from '#src/core/store/wire-bus.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { queryChannelPage } from '../store/channel-queries.ts';
import { isReturnVisit } from '#src/core/sync/return-visit.ts';
import { beginSyncActivity } from '#src/core/sync/sync-activity.ts';
import { prepareStreams } from '../keys/derive-stream-keys.ts';
import { channelNameIn } from '../channels/local-name.ts';
import { channelQueryRelays, channelStreamsSignature, unopenedChannels } from './channel-sources.ts';
import { RelayWalk } from './relay-walk.ts';
import { joinScopeCursors } from './merge-scope-cursors.ts';
import { loadScopeCursor } from './scope-cursor-store.ts';
import { resetScopeCursor, updateScopeCursor } from './update-scope-cursor.ts';
import { type Throttle, throttled } from './throttle.ts';
import type { ChannelRoundOptions, ChannelSyncContext } from './types.ts';
import { WrapIntake } from './wrap-intake.ts';

const MESSAGE_COUNT = messageDescriptor({
  id: 'channelSync.messageCount',
  defaultMessage: '{count, plural, one {# message} other {# messages}}',
});

export interface ChannelRound {
  /** Whether the relays have more. */
  readonly more: boolean;
  readonly progressed: boolean;
  /** Whether messages are missing between existing ones. */
  readonly hasGap: boolean;
  readonly failed: boolean;
  /** Whether continuing would mostly find wraps that can't be decrypted. */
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
/** Lists of all channels are read again each time. */
const ALL_CHANNELS_RING_MS = 60_000;
/** Shorter, so that new members don't wait for unread marks. */
const NEW_CHANNELS_RING_MS = 2_000;

/** Channels for which this page has checked whether the device has any messages. */
const checkedChannels = new Set<ChannelId>();
const changedChannels = listRing(ALL_CHANNELS_RING_MS);
const newChannels = listRing(NEW_CHANNELS_RING_MS);
/** Those of the current rounds. */
const throttles = new Set<Throttle>();

/** Other tabs rely on this page to notify them, so it does so before it closes. */
function announceBeforeClosing(): void {
  for (const waiting of [...throttles, changedChannels, newChannels]) waiting.flush();
  flushWireScopes();
}

export function resetChannelRounds(): void {
  globalThis.removeEventListener?.('pagehide', announceBeforeClosing);
  for (const memory of [unopenedChannels, checkedChannels, changedChannels, newChannels]) memory.clear();
}

/** Rejects if no relay answered. */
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
    inBackground || isRoutine || !channel.name ? undefined : beginSyncActivity(`#${channelNameIn(channel)}`, { scope });
  const onOpened = (count: number) => activity?.update({ detail: translate(MESSAGE_COUNT, { count }) });
  const intake = new WrapIntake({ community, channel, signal, inBackground, onOpened });
  const throttle = inBackground
    ? backgroundThrottle(channel.idHex)
    : throttled(VISIBLE_RING_MS, () => announceWireScopes([scope]));
  throttles.add(throttle);
  globalThis.addEventListener?.('pagehide', announceBeforeClosing);
  if (!inBackground) perfMark('chan.round start');
  try {
    await prepareStreams(channel.streams);
    const streams = channelStreamsSignature(channel);
    const { hadGap, isNew, reopen } = await openChannelCursor(context, streams);
    // Lets screens show where messages are missing while they are being fetched.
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
          // If the user scrolls up now, reading continues from here. Other relays may cover something else.
          isUncovered = false;
          await updateScopeCursor(channel.idHex, { ...joinScopeCursors([walk.cursor]), streams });
        }
        if (olderFrom.includes(relay) && !walk.cursor.bridge) await walk.readOlder();
      }),
    );
    if (signal.aborted) return INTERRUPTED;

    const answered = walks.filter(({ isLost }) => !isLost);
    const hiding = walks.filter(({ isHiding }) => isHiding);
    // An empty relay doesn't tell where the history ends.
    const readToBottom = answered.filter(({ relay, cursor }) => olderFrom.includes(relay) && cursor.newest > 0);
    const exhausted = readToBottom.length > 0 && readToBottom.every(({ cursor }) => cursor.exhausted);
    const covered = joinScopeCursors(walks.map(({ cursor }) => cursor));
    if (answered.length + hiding.length > 0 && !intake.storeFailed) {
      if (isNew) await resetScopeCursor(channel.idHex, streams);
      await updateScopeCursor(channel.idHex, { ...covered, exhausted, reopen: false, streams });
    }
    if (intake.opened > 0) unopenedChannels.delete(channel.idHex);
    else if (intake.unopened > 0) unopenedChannels.add(channel.idHex);
    announceWireScopes([channelCursorScope(channel.idHex), ...(isNew && !inBackground ? [scope] : [])]);
    if (isNew && inBackground) newChannels.ring(channel.idHex);
    if (answered.length + hiding.length === 0 && intake.opened === 0)
      throw new Error('channel backfill reached no relay');
    return {
      more: !exhausted || answered.some(({ cursor }) => cursor.bridge !== undefined),
      progressed: walks.some(({ progressed }) => progressed),
      hasGap: Boolean(covered.bridge) || answered.some(({ hasGapBelow }) => hasGapBelow),
      failed: answered.length + hiding.length < walks.length || intake.storeFailed,
      mostlyUnopened: intake.unopened > intake.opened,
    };
  } finally {
    throttle.flush();
    throttles.delete(throttle);
    activity?.end();
  }
}

/** Notifies screens that show the channel soon, and lists of all channels less often. */
function backgroundThrottle(channelIdHex: ChannelId): Throttle {
  return throttled(BACKGROUND_RING_MS, () => {
    announceWireScopes([channelHistoryScope(channelIdHex)]);
    changedChannels.ring(channelIdHex);
  });
}

/** For screens that list all channels: collects those that have changed, and announces them together. */
function listRing(intervalMs: number) {
  const changed = new Set<ChannelId>();
  const throttle = throttled(intervalMs, () => {
    announceWireScopes(Array.from(changed, channelScope));
    changed.clear();
  });
  const ring = (id: ChannelId) => {
    changed.add(id);
    throttle.ring();
  };
  return { ring, flush: () => throttle.flush(), clear: () => changed.clear() };
}

/** Prepares the channel's cursor for these streams. `reopen`: whether the device has no messages of the channel. */
async function openChannelCursor(
  { community, channel }: ChannelSyncContext,
  streams: string,
): Promise<{ readonly isNew: boolean; readonly reopen: boolean; readonly hadGap: boolean }> {
  const cursor = await loadScopeCursor(channel.idHex);
  const isKnown = checkedChannels.has(channel.idHex);
  checkedChannels.add(channel.idHex);
  const isEmpty = !isKnown && (await queryChannelPage(community.idHex, channel.idHex, { limit: 1 })).length === 0;
  const reopen = !cursor || isEmpty;
  const isNew = reopen || cursor.streams !== streams;
  // Keeps the channel from counting as empty until a relay has answered.
  if (isNew) await resetScopeCursor(channel.idHex, streams, { reopen: true });
  return { isNew, reopen, hadGap: !isNew && cursor.bridge !== undefined };
}
