// Keeps the account's keys of a community current. All screens of a community share one check.
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { sleep, steadyMs } from '#src/core/clock.ts';
import { channelRekeysScope, communityRekeyScope } from '#src/core/names/wire-scopes.ts';
import { relayWith } from '#src/core/relay/patient-relay.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { RequestOptions } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { rootRekeyKey } from '#src/community/sync/rekey/use-stranded.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { readDissolvedAt } from '#src/community/sync/control/dissolution.ts';
import { foldControlFromStore, loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import type { CommunityListEntry } from '#src/community/sync/list/types.ts';
import { channelKeysSignature, followChannelKeys } from '#src/community/sync/rekey/follow-channel-keys.ts';
import { noteComingParts } from '#src/community/sync/rekey/plan-poll.ts';
import { followRoot, type RootStanding } from '#src/community/sync/rekey/follow-root.ts';
import type { KeyAccess } from '#src/community/sync/rekey/types.ts';
import { awaitsKeyCheck, noteKeyCheck } from '#src/community/sync/wire/check-keys.ts';
import { useKeyAccess } from './use-key-access.ts';

/** Identifies the check for new keys of private channels; `channels` identifies the keys that the account has. */
const channelRekeyKey = (communityId: string | null, channels: string) =>
  ['tavrine', 'chrekey', communityId, channels] as const;

const STALE_MS = 30_000;
/** Announcements arrive live. This poll finds those that a relay didn't deliver. */
const OPEN_PAGE_MS = 60_000;
const BACKGROUND_MS = 600_000;
/** Delay before the check, because announcements with many recipients arrive in several parts. */
const SETTLE_MS = 500;

/**
 * Communities whose keys have changed since the page was opened. Checks of all others are routine, and no screen waits
 * for them.
 */
const moving = new Set<CommunityId>();

interface KeyWatchOptions {
  /** Whether the community is on the screen. */
  readonly isOpen?: boolean;
}

/** Follows the community to each new root. */
export function useRootRekeyWatch(community: Community | undefined, { isOpen = false }: KeyWatchOptions = {}): void {
  const access = useKeyAccess();
  const queryClient = useQueryClient();
  const standingKey = rootRekeyKey(community?.idHex ?? null, String(community?.rootEpoch ?? ''));
  const idHex = community?.idHex;
  useEffect(() => {
    if (!idHex) return undefined;
    return onKeyNews(idHex, () => {
      moving.add(idHex);
      noteComingParts(idHex);
    });
  }, [idHex]);
  useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    // `useStranded` observes `standingKey` without a query function. With the same key here, that would keep this check
    // from running.
    queryKey: [...standingKey, 'look'],
    queryFn: async ({ signal }): Promise<RootStanding> => {
      const begunMs = steadyMs();
      const known = community && (await loadState(community, access?.entryNow(community.idHex)));
      const standing =
        access && known
          ? await followRoot(accessFor(community, access), community, known.state, known.entry, signal)
          : 'current';
      if (community && standing !== 'current') moving.add(community.idHex);
      if (community && standing !== 'moved')
        noteKeyCheck(community.idHex, communityRekeyScope(community.idHex), begunMs);
      queryClient.setQueryData<RootStanding>(standingKey, standing);
      return standing;
    },
    enabled: access !== undefined && community !== undefined,
    staleTime: STALE_MS,
    refetchInterval: isOpen ? OPEN_PAGE_MS : BACKGROUND_MS,
  });
}

/** Adopts the new keys of private channels. */
export function useChannelRekeyWatch(community: Community | undefined, { isOpen = false }: KeyWatchOptions = {}): void {
  const access = useKeyAccess();
  useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: channelRekeyKey(community?.idHex ?? null, community ? channelKeysSignature(community) : ''),
    queryFn: async ({ signal }) => {
      const begunMs = steadyMs();
      const known = community && (await loadState(community, access?.entryNow(community.idHex)));
      const isChanged =
        access && community && known
          ? await followChannelKeys(accessFor(community, access), community, known.state, known.entry, signal)
          : false;
      if (community && !isChanged) noteKeyCheck(community.idHex, channelRekeysScope(community.idHex), begunMs);
      return isChanged;
    },
    enabled: access !== undefined && (community?.privateChannels.length ?? 0) > 0,
    staleTime: STALE_MS,
    refetchInterval: isOpen ? OPEN_PAGE_MS : BACKGROUND_MS,
  });
}

/** The queries to repeat, each with the scope in which new keys are announced. */
const NEWS = [
  { keyOf: rootRekeyKey, scopeOf: communityRekeyScope },
  { keyOf: channelRekeyKey, scopeOf: channelRekeysScope },
] as const;

/** Adopts new keys as soon as the live subscription delivers them. Mounted by one component per community. */
export function useKeyNews(community: Community | undefined): void {
  const queryClient = useQueryClient();
  const idHex = community?.idHex;
  useEffect(() => {
    if (!idHex) return undefined;
    const end = new AbortController();
    const releases = NEWS.map(({ keyOf, scopeOf }) => {
      let [isDue, isChecking] = [false, false];
      const queryKey = keyOf(idHex, '').slice(0, 3);
      const invalidate = () => queryClient.invalidateQueries({ queryKey });
      // One after another: otherwise, people who were locked out could keep a check from ending by writing there.
      const checkInTurn = async () => {
        isDue = true;
        if (isChecking) return;
        isChecking = true;
        while (isDue) {
          await sleep(SETTLE_MS, end.signal);
          if (end.signal.aborted) return;
          // The first check isn't restarted, and may have begun before the announcement.
          isDue = queryClient.isFetching({ queryKey, predicate: ({ state }) => state.data === undefined }) > 0;
          await invalidate();
        }
        isChecking = false;
      };
      // The page made its first check before this subscription existed, and the next one is due only after a while.
      if (moving.has(idHex)) void invalidate();
      return subscribeWireScopes((scopes) => scopes.has(scopeOf(idHex)) && void checkInTurn());
    });
    return () => {
      end.abort();
      for (const release of releases) release();
    };
  }, [queryClient, idHex]);
}

const onKeyNews = (idHex: CommunityId, listener: () => void): Release =>
  subscribeWireScopes((scopes) => {
    if (NEWS.some(({ scopeOf }) => scopes.has(scopeOf(idHex)))) listener();
  });

/** Checks are routine until new keys are announced. That can also happen during a check. */
const turnFor = (idHex: CommunityId): RequestOptions =>
  moving.has(idHex) || awaitsKeyCheck(idHex) ? {} : { turn: 'later' };

const accessFor = ({ idHex }: Community, access: KeyAccess): KeyAccess => ({
  ...access,
  pool: { relay: (url) => relayWith(access.pool.relay(url), () => turnFor(idHex)) },
  changeList: (action) => {
    // With the list, the check for the next keys begins, which screens wait for as well.
    moving.add(idHex);
    return access.changeList(action);
  },
});

/**
 * Loads the community's state, which determines whose announcements count. `undefined` once the community is dissolved.
 */
async function loadState(
  community: Community,
  entry: CommunityListEntry | undefined,
): Promise<{ readonly state: ControlState; readonly entry: CommunityListEntry } | undefined> {
  if (!entry || (await readDissolvedAt(community.idHex)) !== undefined) return undefined;
  // Prefers the stored state: with many communities, folding for each check would keep the page busy.
  const state = (await loadFoldedControlState(community.idHex)) ?? (await foldControlFromStore(community));
  return { state, entry };
}
