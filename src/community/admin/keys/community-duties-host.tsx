// Maintains the keys of all joined communities, including those that aren't open.
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { nowMs } from '#src/core/clock.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { subscribeFolded } from '#src/core/store/fold-cache.ts';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import { areDutiesOwed } from '#src/community/sync/duties/are-duties-owed.ts';
import { purgeDeletedChannels } from '#src/community/sync/duties/purge/purge-deleted-channels.ts';
import { startCommunityDuties } from '#src/community/sync/duties/start-community-duties.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { useSavedCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import { useRestoring } from '#src/community/sync/restore/use-restoring.ts';
import { useResendUnread } from '#src/community/sync/send/use-resend-unread.ts';
import { useLocalSecretKey } from '#src/community/sync/store/local/use-local-secret-key.ts';
import { deriveGuestbookState } from '#src/community/sync/control/derive-guestbook-state.ts';
import { loadStoredGuestbook } from '../guestbook/guestbook-rumors-query.ts';
import { setPlaneMark } from '../guestbook/plane-marks.ts';
import { isGuestbookWalked } from '../guestbook/use-guestbook-walked.ts';
import { useWriterAccessSync } from '../presence/use-writer-access-sync.ts';
import { useChannelAccessSync, useHistoryAccessSync } from './use-channel-access-sync.ts';
import { useKeyAccess } from './use-key-access.ts';
import { useChannelRekeyWatch, useKeyNews, useRootRekeyWatch } from './use-key-watch.ts';
import { useUnfinishedKeys } from './use-unfinished-keys.ts';

/** Whether an account has tasks for a community's keys. */
const dutiesOwedKey = (communityId: CommunityId, pubkey: Pubkey) =>
  ['tavrine', 'duties-owed', communityId, pubkey] as const;

/** Delayed, so that the first page loads first. */
const START_MS = 3_000;
const STALE_MS = 60_000;
const REFRESH_MS = 300_000;

export function CommunityDutiesHost() {
  const isReady = useDelayedFlag(useBootSettled(), START_MS);
  const me = useKeyAccess()?.user.pubkey;
  const communities = useSavedCommunityEntries().flatMap((entry) => communityFromEntry(entry) ?? []);
  if (!isReady || !me) return null;
  return communities.map((community) => (
    <CommunityDutyGate key={`${me} ${community.idHex}`} community={community} me={me} />
  ));
}

interface DutyProps {
  readonly community: Community;
  readonly me: Pubkey;
}

function CommunityDutyGate({ community, me }: DutyProps) {
  useKeyNews(community);
  useRootRekeyWatch(community);
  useChannelRekeyWatch(community);
  useResendUnread(community);
  useDeletedChannelPurge(community);
  useRestoring(community);
  useUnfinishedKeys(community);
  const queryClient = useQueryClient();
  const { idHex } = community;
  const { data: isOwed } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dutiesOwedKey(idHex, me),
    queryFn: async () => areDutiesOwed(await loadFoldedControlState(idHex), community, me),
    staleTime: STALE_MS,
    refetchInterval: REFRESH_MS,
  });
  useEffect(
    () =>
      subscribeFolded((name) => {
        if (name === foldStateKey(idHex)) void queryClient.invalidateQueries({ queryKey: dutiesOwedKey(idHex, me) });
      }),
    [queryClient, idHex, me],
  );
  return isOwed && <CommunityDutyHooks community={community} />;
}

/** Deletes the data of deleted channels as soon as the community's state lists them. */
function useDeletedChannelPurge(community: Community): void {
  const access = useKeyAccess();
  const localSecret = useLocalSecretKey();
  const purge = useEffectEvent(async () => {
    const state = await loadFoldedControlState(community.idHex);
    if (access && state) await purgeDeletedChannels(access, community, state, localSecret);
  });
  useEffect(() => {
    const start = () => void purge().catch(() => {}); // The next change tries again.
    start();
    return subscribeFolded((name) => {
      if (name === foldStateKey(community.idHex)) start();
    });
  }, [community.idHex]);
}

function CommunityDutyHooks({ community }: Pick<DutyProps, 'community'>) {
  useChannelAccessSync(community);
  useHistoryAccessSync(community);
  useWriterAccessSync(community);
  useCommunityDuties(community);
  return null;
}

/** Runs as long as the component is mounted, even if the community gets new keys. */
function useCommunityDuties({ idHex }: Community): void {
  const access = useKeyAccess();
  const start = useEffectEvent(() => {
    if (!access) return undefined;
    return startCommunityDuties({
      access,
      idHex,
      loadGuestbook: async (community, control) => {
        const rumors = await loadStoredGuestbook(community);
        const { coalesced, history } = deriveGuestbookState(community, rumors, control, undefined, nowMs());
        return { members: coalesced, history, isWalked: isGuestbookWalked(community) };
      },
      onGuestbookWalked: (community) => void setPlaneMark(community, 'walked'),
    });
  });
  useEffect(() => start(), [idHex]);
}
