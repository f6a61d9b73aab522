// The messages that mention the account, as stored on this device.
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { communityMentionsScope } from '#src/core/names/wire-scopes.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import { lazyModule } from '#src/core/waves.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { shareRowsByRumorId } from '#src/chat/timeline/fold/share-rows.ts';
import { everyoneMayMentionAll, everyoneMentionAuthors } from '#src/community/protocol/rules/everyone-mentions.ts';
import { mentionableRolesOf } from '#src/community/protocol/rules/role-mentions.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { joinedMsOf } from '#src/community/sync/list/live-entries.ts';
import { useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import type { MentionSearch } from '#src/community/sync/store/message-search.ts';
import type { CommunityMessageRules } from '../community-message-rules.ts';
import { revisionOf } from '../revision-of.ts';
import type { OldKeyRules } from '../rules-of-channel.ts';
import { useOldKeyRules } from '../use-channel-rules.ts';
import { isAfterJoin, mentionsMember } from './channel-activity.ts';

/** The search is only needed once messages are shown. */
const loadSearch = lazyModule('following', () => import('#src/community/sync/store/message-search.ts'));
const loadRereading = lazyModule('following', () => import('../reread-channels.ts'));

/** The messages that mention the account. `search`: the search parameters. */
const mentionsQueryKey = (communityId: CommunityId | null, pubkey: Pubkey | undefined, ...search: unknown[]) =>
  ['tavrine-mentions', communityId, pubkey, ...search] as const;

const MAX_MENTIONS = 200;
const REFRESH_MS = 1_000;
const NO_ROWS: readonly ChannelRumor[] = [];

interface MentionInput {
  readonly community: Community | undefined;
  readonly channelIds: readonly ChannelId[];
  readonly rules: CommunityMessageRules;
  /** In seconds. Older messages are left out. */
  readonly readUntil?: (channelId: ChannelId) => number;
}

export interface MentionRows extends OldKeyRules {
  /** Includes edits and deletions of the messages. */
  readonly rows: readonly ChannelRumor[];
  readonly isLoading: boolean;
}

export function useMentionRows(input: MentionInput): MentionRows {
  const newest = useFoundMentions(input);
  const { counts, standingOf } = useOldKeyRules(input.community, [newest.rows]);
  // If many messages don't count, older ones may.
  const isCrowded = newest.rows.filter((row) => !counts(row)).length >= MAX_MENTIONS / 2;
  const counted = useFoundMentions({ ...input, community: isCrowded ? input.community : undefined }, counts);
  const { rows } = isCrowded && !counted.isLoading ? counted : newest;
  return { rows, isLoading: newest.isLoading || counted.isLoading, counts, standingOf };
}

function useFoundMentions({ channelIds, community, readUntil, rules }: MentionInput, counts?: OldKeyRules['counts']) {
  const queryClient = useQueryClient();
  const viewer = useCurrentUser().user?.pubkey;
  const communityIdHex = community?.idHex;
  const { data: state } = useControlState(community, false);
  const entry = useCommunityListEntry(communityIdHex);
  const joinedAtMs = entry && joinedMsOf(entry);
  const roles = state && viewer ? mentionableRolesOf(state.roster, viewer) : [];
  const search = { ...everyoneSearch(state, channelIds), roleIds: roles.map(({ id }) => id) };
  const isEnabled = useBootSettled() && viewer !== undefined && communityIdHex !== undefined && channelIds.length > 0;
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
      readUntil !== undefined,
    ),
    queryFn: async ({ signal }): Promise<readonly ChannelRumor[]> => {
      if (!communityIdHex || !viewer) return [];
      const { loadWithCorrections, queryChannelMentions } = await loadSearch();
      const sinceOf = (id: ChannelId) => Math.max(Math.floor((joinedAtMs ?? 0) / 1000), (readUntil?.(id) ?? -1) + 1);
      const since = Math.min(...channelIds.map(sinceOf));
      const options = { ...search, counts, limit: MAX_MENTIONS, since, signal };
      const candidates = await queryChannelMentions(communityIdHex, channelIds, viewer, options);
      const mentions = candidates.filter(
        (rumor) =>
          rumor.author !== viewer &&
          rumor.createdAt >= sinceOf(rumor.channelIdHex) &&
          isAfterJoin(rumor.ms, joinedAtMs) &&
          mentionsMember(rumor, viewer, rules),
      );
      const newest = mentions.toSorted((a, b) => b.ms - a.ms).slice(0, MAX_MENTIONS);
      return loadWithCorrections(communityIdHex, newest, { signal });
    },
    enabled: isEnabled,
    staleTime: 0,
    // While other channels are searched, or the rules for old keys change, the mentions found so far are still valid.
    placeholderData: (before, last) =>
      last?.queryKey[1] === communityIdHex && last?.queryKey[2] === viewer ? before : undefined,
    structuralSharing: shareRowsByRumorId,
  });
  useWireScopes((scopes) => {
    if (!communityIdHex || !scopes.has(communityMentionsScope(communityIdHex))) return;
    const queryKey = mentionsQueryKey(communityIdHex, viewer);
    const searchAgain = () => queryClient.invalidateQueries({ queryKey });
    loadRereading().then(
      ({ rereadSoon }) => rereadSoon(queryClient, queryKey, [communityIdHex], searchAgain, REFRESH_MS),
      () => {}, // The next mention tries again.
    );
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
