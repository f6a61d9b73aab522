import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useCommunityBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { compareTexts } from '#src/core/compare-texts.ts';
import { communityControlScope } from '#src/core/names/wire-scopes.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import { canonicalJson } from '#src/community/protocol/writers/canonical-json.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { EMPTY_LIST, liveCommunityEntries, removedCommunityIds } from '#src/community/sync/list/live-entries.ts';
import type { CommunityListEntry } from '#src/community/sync/list/types.ts';
import { useCommunityList } from '#src/community/sync/list/use-community-list.ts';
import { loadCommunitySubs } from './load-community-subs.ts';
import type { CommunityNotificationSub } from './types.ts';

/** What the account's communities notify about while the app is closed. */
const COMMUNITY_SUBS_KEY = ['tavrine', 'notif-subs'] as const;
const communitySubsKey = (entriesHash: string, viewer: string | null) =>
  [...COMMUNITY_SUBS_KEY, entriesHash, viewer] as const;

const STALE_MS = 30_000;
const REFRESH_MS = 60_000;
const NONE: readonly CommunityNotificationSub[] = [];

/** What the account's communities notify about, kept up to date. */
export function useCommunityNotificationSubs() {
  const viewer = useCurrentUser().user?.pubkey;
  const isSettled = useBootSettled();
  const isBlocked = useCommunityBlockedPredicate();
  const queryClient = useQueryClient();
  const saved = useCommunityList();
  const isReadable = saved.data !== undefined && !saved.data.decryptFailed;
  const list = isReadable ? saved.data.list : EMPTY_LIST;
  const entries = liveCommunityEntries(list).filter(({ community_id }) => !isBlocked(community_id));
  const hasEntries = entries.length > 0;
  const { data, error, isSuccess } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: communitySubsKey(hashOf(entries), viewer ?? null),
    queryFn: () => loadCommunitySubs(entries, viewer),
    enabled: isSettled && isReadable && hasEntries,
    staleTime: STALE_MS,
    refetchInterval: REFRESH_MS,
  });

  const scopes = entries.map(({ community_id }) => communityControlScope(community_id.toLowerCase())).join();
  useEffect(() => {
    const followed = scopes.split(',');
    return subscribeWireScopes((changed) => {
      if (followed.some((scope) => changed.has(scope))) {
        void queryClient.invalidateQueries({ queryKey: COMMUNITY_SUBS_KEY });
      }
    });
  }, [queryClient, scopes]);

  const areFolded = isSuccess && data.foldsReady;
  const isListSettled = isReadable && !saved.data.repairPending;
  const ready = isListSettled && (!hasEntries || areFolded);
  return {
    subs: hasEntries ? (data?.subs ?? NONE) : NONE,
    ready,
    /** Whether enough is known to judge messages, even while the list itself is being repaired. */
    configReady: ready || (hasEntries && areFolded),
    /** The communities that the account has left. */
    left: removedCommunityIds(list).toSorted(),
    error: saved.error ?? error,
  };
}

/** Only covers the entries, so that other changes of the list don't cause a new query. */
const hashOf = (entries: readonly CommunityListEntry[]): string =>
  bytesToHex(
    sha256(utf8ToBytes(canonicalJson(entries.toSorted((a, b) => compareTexts(a.community_id, b.community_id))))),
  );
