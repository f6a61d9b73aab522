'use no memo';

import { skipToken, useQuery } from '@tanstack/react-query';
import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { ChatRowSet } from '#src/community/sync/rows/types.ts';
import { isAuthorOpen } from '#src/community/protocol/rules/old-key-rule.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { deletedMessagesKey } from '#src/community/sync/send/channel-rows.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useActivePause } from '#src/community/sync/send/use-active-pause.ts';
import { toUnsignedEvent } from '#src/community/sync/store/community-store.ts';
import type { FirstSeen } from '#src/community/sync/store/first-seen.ts';
import {
  recordSightings,
  sightingsRevision,
  subscribeSightings,
} from '#src/community/sync/store/sightings/sightings.ts';
import type { CommunityMessageRules } from './community-message-rules.ts';
import { EMPTY_FOLD, foldChannel, type FoldedChannel } from './fold-channel.ts';
import { recordQuarantine } from './quarantine.ts';
import { type ChannelPaging, isTopLevel } from './reading/channel-pager.ts';
import type { Rows } from './reading/loaded-rows.ts';
import { RecentValues } from './recent-values.ts';
import { useCalendarRows } from './use-calendar-rows.ts';
import type { GuestbookRules } from './rules-of-channel.ts';
import { useGuestbookRules } from './use-channel-rules.ts';
import { useCommunityMessageRules } from './use-community-message-rules.ts';
import { useFirstSeen } from './use-first-seen.ts';
import { useNearbyRows } from './use-nearby-rows.ts';
import { useSpamPolicy } from './use-spam-policy.ts';
import { useWakeAt } from '#src/core/use-wake-at.ts';
import { type ChannelFocus, useChannelRows } from './reading/use-channel-rows.ts';

export interface ChannelView extends ChannelPaging {
  readonly folded: ChatRowSet;
  /** The rows that it was folded from. */
  readonly raw: Rows;
  readonly isLoading: boolean;
  /** Whether replies in the open thread may still be loading. */
  readonly isThreadLoading: boolean;
  /** Whether the message in the page's address isn't shown yet, because its author is being looked up. */
  readonly isTargetAwaited: boolean;
  readonly loadOlder: () => Promise<number>;
  readonly loadNewer: () => Promise<number>;
  readonly returnToPresent: () => void;
  readonly noteFollowing: (isFollowing: boolean) => void;
}

const loadMediaRelease = lazyModule('page', () => import('#src/community/sync/store/local/media-release.ts'));

/** Makes switching between a few channels immediate. */
const KEPT_CHANNELS = 8;

const NO_ROWS: Rows = [];
const NO_IDS: readonly EventId[] = [];

/**
 * One channel as its members see it: stored messages immediately, then others as they arrive. The id alone is
 * sufficient until the community's entries have been read.
 */
export function useChannel(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
  shownId?: ChannelId,
  focus?: ChannelFocus,
): ChannelView {
  const channelIdHex = shownId ?? channel?.idHex;
  const rules = useCommunityMessageRules(community);
  const { isLoading, isThreadLoading, pager, paging, rows } = useChannelRows(community, channel, channelIdHex, focus);
  const folded = useFoldedChannel(community, channel, channelIdHex, rows, paging.span, rules, isLoading);
  const isReady = channelIdHex === undefined || rules.ready;
  // Everything that was read can be replies in threads, deleted or hidden. The user couldn't scroll up from there, so
  // more is read before the channel is shown as empty.
  const from = paging.span?.from ?? 0;
  const isBlank =
    rules.ready && rows.length > 0 && !folded.messages.some((row) => isTopLevel(row) && row.createdAt >= from);
  const isAwaited = folded.awaited.size > 0;
  const isTargetAwaited = focus?.messageId !== undefined && folded.awaited.has(focus.messageId);
  const isHistoryNeeded = isBlank && !isAwaited && paging.hasMore && !paging.isLoadingOlder;
  // Includes the number of rows, because many messages can have the date of one second. A load that brings nothing
  // isn't repeated.
  const progress = `${channelIdHex} ${from} ${rows.length}`;
  const asked = useRef('');
  useLayoutEffect(() => {
    if (!isHistoryNeeded || asked.current === progress) return;
    asked.current = progress;
    // Fails when the user leaves the channel. The user hasn't asked for this load, so no error is shown.
    pager?.loadOlder().catch(() => {});
  }, [pager, isHistoryNeeded, progress]);
  return {
    ...paging,
    folded,
    raw: rules.ready ? rows : NO_ROWS,
    isLoading:
      isLoading ||
      !isReady ||
      (isBlank && (isAwaited || paging.isLoadingOlder)) ||
      (isTargetAwaited && focus.threadRoot === undefined),
    isThreadLoading,
    isTargetAwaited,
    loadOlder: pager?.loadOlder ?? noPage,
    loadNewer: pager?.loadNewer ?? noPage,
    returnToPresent: pager?.returnToPresent ?? nothing,
    noteFollowing: pager?.noteFollowing ?? nothing,
  };
}

const noPage = async () => 0;
const nothing = () => {};

function useFoldedChannel(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
  channelIdHex: ChannelId | undefined,
  rows: Rows,
  span: ChannelPaging['span'],
  rules: CommunityMessageRules,
  isLoading: boolean,
): ChatRowSet {
  const viewer = useCurrentUser().user?.pubkey;
  const { data: state } = useControlState(community, false);
  const guestbook = useGuestbookRules(community);
  const pauseSince = useActivePause(community)?.since;
  const policy = useSpamPolicy();
  const { data: hidden = NO_IDS } = useQuery<readonly EventId[]>({
    queryKey: deletedMessagesKey(channelIdHex ?? null),
    queryFn: skipToken,
  });
  const calendar = useCalendarRows(community, channelIdHex);
  const nearby = useNearbyRows(community?.idHex, channelIdHex, span);
  const firstSeen = useFirstSeen(community?.idHex, channelIdHex);
  const [foldedMs, setFoldedMs] = useState(nowMs);
  const [folds] = useState(() => new RecentValues(foldChannel, KEPT_CHANNELS));
  const folded = channelIdHex
    ? folds.get(channelIdHex, {
        rows,
        calendar,
        community,
        state,
        channelIdHex,
        publicUntil: channel?.publicUntil,
        rules,
        guestbook,
        viewer,
        pauseSince,
        policy,
        nearby,
        hidden,
        foldedMs,
      })
    : EMPTY_FOLD;
  useWakeAt(folded.nextChangeMs, () => setFoldedMs(nowMs()));
  useFoldNotes(community, channelIdHex, folded, firstSeen, isLoading || !rules.ready ? undefined : guestbook);
  return folded;
}

/**
 * Records what the device has to remember of the messages that it has shown. `guestbook`: absent while the channel is
 * loading.
 */
function useFoldNotes(
  community: Community | undefined,
  channelIdHex: ChannelId | undefined,
  { messages, removed, ruled, spam }: FoldedChannel,
  firstSeen: FirstSeen | undefined,
  guestbook: GuestbookRules | undefined,
): void {
  const communityIdHex = community?.idHex;
  const sightings = useSyncExternalStore(subscribeSightings, sightingsRevision);
  const { given, isSettled = false } = guestbook ?? {};
  useEffect(() => {
    // Under old keys, anyone could pass for a long-standing author without even being a member.
    if (!isSettled) return;
    const seen: Iterable<readonly [Pubkey, number]> = messages.flatMap((row) =>
      ruled.has(row.rumorId) || (community && isAuthorOpen(community, given, row))
        ? []
        : [[row.author, row.ms] as const],
    );
    const earlier = [...(firstSeen ?? [])].filter(([author]) => given?.has(author) !== false);
    // Also records if nobody has written yet: the first author in an empty channel isn't a long-standing one.
    recordSightings(communityIdHex, channelIdHex, [...seen, ...earlier]);
    // `sightings` changes when the stored records have been loaded.
  }, [community, communityIdHex, channelIdHex, messages, ruled, firstSeen, sightings, given, isSettled]);
  useEffect(() => {
    if (communityIdHex && channelIdHex && spam) recordQuarantine(communityIdHex, channelIdHex, messages, spam);
  }, [communityIdHex, channelIdHex, messages, spam]);
  useEffect(() => {
    if (removed.length === 0) return;
    loadMediaRelease().then(
      ({ findMediaSharers, forgetMediaOnce }) => {
        for (const row of removed) {
          const findSharers = () => findMediaSharers(getLocalDb(), toUnsignedEvent(row));
          void forgetMediaOnce(`${channelIdHex}:${row.rumorId}`, row.tags, row.content, messages, findSharers);
        }
      },
      () => {}, // They stay until the channel is read again.
    );
  }, [channelIdHex, removed, messages]);
}
