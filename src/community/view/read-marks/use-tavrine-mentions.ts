import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext, useMemo, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { tavrineMentionReadKey } from '#src/core/names/room-keys.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import type { ChatRow } from '#src/community/sync/rows/types.ts';
import { shareRowsByRumorId } from '#src/chat/timeline/fold/share-rows.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { everyoneMayMentionAll, everyoneMentionAuthors } from '#src/community/protocol/rules/everyone-mentions.ts';
import { mentionableRolesOf } from '#src/community/protocol/rules/role-mentions.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { throttled } from '#src/community/sync/history/throttle.ts';
import { joinedMsOf } from '#src/community/sync/list/live-entries.ts';
import { useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import {
  loadWithCorrections,
  type MentionSearch,
  queryChannelMentions,
} from '#src/community/sync/store/message-search.ts';
import { rowsByChannel } from '#src/community/sync/store/rows-by-channel.ts';
import type { CommunityMessageRules } from '../community-message-rules.ts';
import { revisionOf } from '../revision-of.ts';
import { DisplayEvents } from '../transport/display-events.ts';
import { type ChannelRulesLookup, type OldKeyRules, useChannelRules, useOldKeyRules } from '../use-channel-rules.ts';
import { useCommunityMessageRules } from '../use-community-message-rules.ts';
import { useQuarantines } from '../use-quarantines.ts';
import { isAfterJoin, mentionsMember } from './channel-activity.ts';

/** The messages that mention the account. `search`: the search parameters. */
const mentionsQueryKey = (communityId: string | null, pubkey: string | undefined, ...search: unknown[]) =>
  ['tavrine-mentions', communityId, pubkey, ...search] as const;

export interface CommunityMentions {
  /** Newest first. */
  readonly mentions: readonly TimelineMessage[];
  readonly isLoading: boolean;
  readonly hasNew: boolean;
  readonly markRead: (secs: number) => void;
  readonly markAllRead: () => void;
}

const MAX_MENTIONS = 200;
/** Each search starts from the beginning, so frequent updates would keep restarting it. */
const REFRESH_MS = 1_000;
const NO_ROWS: readonly ChannelRumor[] = [];

/** The messages that mention the account, from all channels of a community, as stored on this device. */
export function useTavrineMentions(
  community: Community | undefined,
  channels: readonly CommunityChannel[],
): CommunityMentions {
  const communityIdHex = community?.idHex;
  const viewer = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useContext(MuteListContext);
  const { markRead, readState } = useReadState();
  const rules = useCommunityMessageRules(community, false);
  const rulesOf = useChannelRules(community, channels, false);
  const quarantines = useQuarantines(communityIdHex);
  const newest = useMentionRows(community, channels, viewer, rules);
  const { counts, standingOf } = useOldKeyRules(community, [newest.rows]);
  // If many messages don't count, older ones may.
  const isCrowded = newest.rows.filter((row) => !counts(row)).length >= MAX_MENTIONS / 2;
  const counted = useMentionRows(isCrowded ? community : undefined, channels, viewer, rules, counts);
  const { isLoading, rows } = isCrowded ? counted : newest;
  const [displayEvents] = useState(() => new DisplayEvents());
  const shown = foldMentions(rows, rules, (id) => ({ ...rulesOf(id), standing: standingOf(id) }), viewer).filter(
    ({ author, channelIdHex, rumorId }) =>
      !mutedPubkeys.has(author) && !(channelIdHex && quarantines(channelIdHex).has(rumorId)),
  );
  const mentions = displayEvents.of(shown);

  const readKey = tavrineMentionReadKey(communityIdHex ?? '');
  const latest = mentions[0]?.created_at ?? 0;
  const markReadUntil = (secs: number) => {
    if (communityIdHex && secs > 0) markRead(readKey, secs);
  };
  return {
    mentions,
    isLoading,
    hasNew: latest > (readState[readKey] ?? 0),
    markRead: markReadUntil,
    markAllRead: () => markReadUntil(latest),
  };
}

/** The messages, with their edits and deletions. */
function useMentionRows(
  community: Community | undefined,
  channels: readonly CommunityChannel[],
  viewer: Pubkey | undefined,
  rules: CommunityMessageRules,
  counts?: OldKeyRules['counts'],
) {
  const queryClient = useQueryClient();
  const communityIdHex = community?.idHex;
  const { data: state } = useControlState(community, false);
  const entry = useCommunityListEntry(communityIdHex);
  const joinedAtMs = entry && joinedMsOf(entry);
  const channelIds = channels.map(({ idHex }) => idHex);
  const roles = state && viewer ? mentionableRolesOf(state.roster, viewer) : [];
  const search = { ...everyoneSearch(state, channelIds), roleIds: roles.map(({ id }) => id) };
  const isEnabled = useBootSettled() && viewer !== undefined && communityIdHex !== undefined && channels.length > 0;
  const { data: rows = NO_ROWS, isPending } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: mentionsQueryKey(
      communityIdHex ?? null,
      viewer,
      channelIds.join(),
      search,
      roles,
      joinedAtMs ?? null,
      counts ? revisionOf(counts) : 'all',
    ),
    queryFn: async ({ signal }): Promise<readonly ChannelRumor[]> => {
      if (!communityIdHex || !viewer) return [];
      const options = { ...search, counts, limit: MAX_MENTIONS, signal };
      const candidates = await queryChannelMentions(communityIdHex, channelIds, viewer, options);
      const mentions = candidates.filter(
        (rumor) => rumor.author !== viewer && isAfterJoin(rumor.ms, joinedAtMs) && mentionsMember(rumor, viewer, rules),
      );
      return loadWithCorrections(communityIdHex, mentions.toSorted(newestFirst).slice(0, MAX_MENTIONS), { signal });
    },
    enabled: isEnabled,
    // Keeps the list while the rules for old keys change.
    placeholderData: (before, last) =>
      last?.queryKey[1] === communityIdHex && last?.queryKey[2] === viewer ? before : undefined,
    staleTime: 0,
    structuralSharing: shareRowsByRumorId,
  });
  const refreshes = useMemo(
    () =>
      throttled(REFRESH_MS, () => {
        void queryClient.invalidateQueries({ queryKey: mentionsQueryKey(communityIdHex ?? null, viewer) });
      }),
    [queryClient, communityIdHex, viewer],
  );
  useWireScopes((scopes) => {
    if (channelIds.some((id) => scopes.has(channelScope(id)))) refreshes.ring();
  });
  return { rows, isLoading: isEnabled && isPending };
}

/** The authors whose messages have to be searched for "@everyone". */
function everyoneSearch(
  state: ControlState | undefined,
  channelIds: readonly ChannelId[],
): Pick<MentionSearch, 'everyoneAnyone' | 'everyoneAuthors'> {
  if (!state) return {};
  const { ownerHex, roster } = state;
  return everyoneMayMentionAll(roster)
    ? { everyoneAnyone: true }
    : { everyoneAuthors: everyoneMentionAuthors(roster, ownerHex, channelIds) };
}

/** Applies the rules of each channel: includes edits, and leaves out messages that are deleted or hidden there. */
function foldMentions(
  rows: readonly ChannelRumor[],
  rules: CommunityMessageRules,
  rulesOf: ChannelRulesLookup,
  viewer: Pubkey | undefined,
): ChatRow[] {
  const ofChannels = Array.from(rowsByChannel(rows), ([channelIdHex, group]) => {
    const { messages, ruled } = assembleChatRows(group, nowSeconds(), rules, {
      self: viewer,
      ...rulesOf(channelIdHex),
    });
    return messages.filter(({ rumorId }) => !ruled.has(rumorId));
  });
  return ofChannels.flat().sort(newestFirst);
}

const newestFirst = (a: ChatRow, b: ChatRow): number => b.ms - a.ms;
