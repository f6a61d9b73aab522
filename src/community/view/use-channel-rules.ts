// Determines which messages the rules of a community collapse or hide, by channel.
import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo, useSyncExternalStore } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { guestbookQueryKey } from '#src/core/names/query-keys.ts';
import { communityGuestbookScope } from '#src/core/names/wire-scopes.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import type { GivenRoots } from '#src/community/protocol/guestbook/given-roots.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import type { ChannelRules, Timeouts } from '#src/community/protocol/rules/channel-rules.ts';
import { hasOldRows } from '#src/community/protocol/rules/old-key-rule.ts';
import type { Community, CommunityChannel, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { lazyModule } from '#src/core/waves.ts';
import { useGuestbookWalked } from '#src/community/admin/guestbook/use-guestbook-walked.ts';
import { deriveGuestbookState } from '#src/community/sync/control/derive-guestbook-state.ts';
import {
  formerGuestbooksReady,
  givenSoFar,
  newestUnreadList,
  subscribeFormerGuestbooks,
} from '#src/community/sync/control/planes/former-guestbooks.ts';
import {
  type HeldAuthors,
  heldAuthors,
  subscribeHeldAuthors,
} from '#src/community/sync/control/planes/held-authors.ts';
import { watchAskedMembers } from '#src/community/sync/control/planes/watch-asked-members.ts';
import { type JoinTimes, joinTimesOf } from '#src/community/sync/rows/spam/join-times.ts';
import { useCommunityDissolved } from '#src/community/sync/control/use-community-dissolved.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { watchStoredPlanes } from '#src/community/sync/control/watch-stored-planes.ts';
import { fillGuestbookAddresses } from '#src/community/sync/store/guestbook-addresses.ts';
import { loadPlaneRumors } from '#src/community/sync/store/plane-rumors.ts';
import { lastGiven, withoutNewList } from './last-given.ts';
import { revisionOf } from './revision-of.ts';
import { type GuestbookRules, type OldKeyRules, oldKeyRulesOf, rulesOfChannel } from './rules-of-channel.ts';
import { useExpectedMembers } from './use-expected-members.ts';
import { useJudgedMs } from './use-judged-ms.ts';
import { useWakeAt } from '#src/core/use-wake-at.ts';

export type ChannelRulesLookup = (channelIdHex: ChannelId) => ChannelRules;
type RuledChannel = Pick<CommunityChannel, 'idHex' | 'publicUntil'>;

const NO_TIMEOUTS: Timeouts = new Map();

const loadGuestbookExtras = lazyModule(
  'following',
  () => import('#src/community/sync/control/stored-guestbook-extras.ts'),
);

/**
 * `withGuestbook`: also considers who had left when writing, and who isn't known as a member. Folding the guestbook takes
 * long, so lists of many communities go without it and use `useOldKeyRules`.
 */
export function useChannelRules(
  community: Community | undefined,
  channels: readonly RuledChannel[],
  withGuestbook = true,
): ChannelRulesLookup {
  const { data: state } = useControlState(community, false);
  const guestbook = useGuestbookRules(withGuestbook ? community : undefined);
  const running = useRunningTimeouts(withGuestbook ? undefined : community);
  return channelRulesLookup(community, state, channels, withGuestbook ? guestbook : running);
}

/** Only the time-outs, which are cached for notifications anyway. */
function useRunningTimeouts(community: Community | undefined): GuestbookRules {
  const queryClient = useQueryClient();
  const { data: state } = useControlState(community, false);
  const idHex = community?.idHex;
  const queryKey = [...guestbookQueryKey(idHex ?? null), 'time-outs'];
  useWireScopes((scopes) => {
    if (idHex && scopes.has(communityGuestbookScope(idHex))) void queryClient.invalidateQueries({ queryKey });
  });
  const { data: running } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: [...queryKey, community && rootNameOf(community), state && revisionOf(state)],
    queryFn:
      community && state
        ? async () => {
            const { storedGuestbookExtras } = await loadGuestbookExtras();
            return (await storedGuestbookExtras(community, state)).timeouts;
          }
        : skipToken,
    placeholderData: (before, last) => (last?.queryKey[2] === idHex ? before : undefined),
    staleTime: Number.POSITIVE_INFINITY,
  });
  const [nowMs, judgeAnew] = useJudgedMs(running);
  const timeouts = useMemo(() => new Map(running?.map(({ pk, ...timeout }) => [pk, timeout])), [running]);
  const endsMs = running?.map(({ until }) => until * 1_000).filter((ms) => ms > nowMs) ?? [];
  useWakeAt(endsMs.length > 0 ? Math.min(...endsMs) : undefined, judgeAnew);
  return useMemo(() => ({ nowMs, timeouts }), [nowMs, timeouts]);
}

/** Judges what was written under old keys, by channel. Only folds the guestbook if `lists` contain such a row. */
export function useOldKeyRules(community: Community | undefined, lists: Iterable<readonly PlainRumor[]>): OldKeyRules {
  const asked = useMemo(() => (community && hasOldRows(community, lists) ? community : undefined), [community, lists]);
  const { data: state } = useControlState(asked, false);
  const { given } = useGuestbookRules(asked);
  return useMemo(() => (asked ? oldKeyRulesOf(asked, given, state) : NO_OLD_KEYS), [asked, given, state]);
}

const NO_OLD_KEYS: OldKeyRules = { counts: () => true, standingOf: () => undefined };

export function useGuestbookRules(community: Community | undefined): GuestbookRules {
  const { data: state } = useControlState(community, false);
  const { data: dissolvedAtMs } = useCommunityDissolved(community, false);
  const { isLoaded, rumors } = useStoredGuestbook(community);
  const [judgedMs, judgeAnew] = useJudgedMs(rumors);
  // An empty guestbook is one that hasn't been read. With it, everyone would count as having left.
  const guestbook =
    rumors?.length && community && state
      ? deriveGuestbookState(community, rumors, state, dissolvedAtMs ?? undefined, judgedMs)
      : undefined;
  const { history, timeouts = NO_TIMEOUTS, validUntil = Infinity } = guestbook ?? {};
  const held = useSyncExternalStore(subscribeHeldAuthors, () => community && heldAuthors(community.idHex));
  const listed = useGivenRoots(community, guestbook?.given, held);
  const last = community && lastGiven(community, listed, guestbook?.coalesced);
  const isWalked = useGuestbookWalked(community);
  const given = useMemo(
    () => (last && !listed && community && held ? withoutNewList(last, community, rumors ?? [], held, isWalked) : last),
    [community, held, isWalked, last, listed, rumors],
  );
  const expected = useExpectedMembers(community, isLoaded);
  // Shows collapsed messages again when the time-out is over.
  useWakeAt(validUntil < Infinity ? validUntil : undefined, judgeAnew);
  const isSettled = isWalked || listed !== undefined || community?.rootEpoch === 0n;
  return { timeouts, history, given, expected, isSettled, nowMs: judgedMs };
}

/**
 * Looks up people in the guestbooks of former roots when they are asked for. These guestbooks aren't read before that.
 */
function useGivenRoots(
  community: Community | undefined,
  given: GivenRoots | undefined,
  held: HeldAuthors | undefined,
): GivenRoots | undefined {
  const { nostr } = useNostr();
  useEffect(() => (community ? watchAskedMembers(nostr, community) : undefined), [community, nostr]);
  const unread = useSyncExternalStore(subscribeFormerGuestbooks, () => community && newestUnreadList(community));
  return useMemo(() => community && givenSoFar(community, given, unread, held), [community, given, unread, held]);
}

/** When members joined, in milliseconds. `undefined` while that is unknown. */
export function useJoinTimes(community: Community | undefined): JoinTimes | undefined {
  const { history } = useGuestbookRules(community);
  return history && joinTimesOf(history);
}

function useStoredGuestbook(community: Community | undefined) {
  const queryClient = useQueryClient();
  const idHex = community?.idHex;
  useWireScopes((scopes) => {
    if (!idHex || !scopes.has(communityGuestbookScope(idHex))) return;
    void queryClient.invalidateQueries({ queryKey: guestbookQueryKey(idHex) });
  });
  const { data: rumors, isPending } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    // What counts depends on the root. Until the entries have been judged under a new one, the previous result is shown.
    queryKey: [...guestbookQueryKey(idHex ?? null), 'stored', community && rootNameOf(community)],
    placeholderData: (before: readonly PlainRumor[] | undefined, last) =>
      last?.queryKey[2] === idHex ? before : undefined,
    queryFn: async (): Promise<readonly PlainRumor[]> => {
      if (!community) return [];
      watchStoredPlanes(community.idHex);
      await formerGuestbooksReady(community.idHex);
      return fillGuestbookAddresses(community, await loadPlaneRumors(community.idHex, 'guestbook'));
    },
    enabled: community !== undefined,
    staleTime: Number.POSITIVE_INFINITY,
    // Unchanged data keeps its identity already.
    structuralSharing: false,
  });
  return { rumors, isLoaded: !isPending };
}

/** Computes the rules of a channel when they are first needed, because most screens only need a few. */
function channelRulesLookup(
  community: Community | undefined,
  state: ControlState | undefined,
  channels: readonly RuledChannel[],
  guestbook: GuestbookRules,
): ChannelRulesLookup {
  const known = new Map<ChannelId, ChannelRules>();
  return (channelIdHex) => {
    let rules = known.get(channelIdHex);
    if (!rules) {
      const publicUntil = channels.find(({ idHex }) => idHex === channelIdHex)?.publicUntil;
      rules = rulesOfChannel(community, state, channelIdHex, guestbook, publicUntil);
      known.set(channelIdHex, rules);
    }
    return rules;
  };
}
