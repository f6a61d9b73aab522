import { type QueryClient, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowMs } from '#src/core/clock.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { PLANE_SCOPES } from '#src/core/names/wire-scopes.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { type AppDataId, appDataLabel, isLabelled } from '#src/community/protocol/app-data/app-data-streams.ts';
import { silencedBy } from '#src/community/protocol/rules/channel-rules.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import { isByMember } from '#src/community/protocol/rules/old-key-rule.ts';
import type { Community, PlainRumor } from '#src/community/protocol/types.ts';
import { readAppDataPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { watchStoredPlanes } from '#src/community/sync/control/watch-stored-planes.ts';
import { loadPlaneRumors } from '#src/community/sync/store/plane-rumors.ts';
import { useGuestbookRules } from '#src/community/view/use-channel-rules.ts';

const STORED = 'app-data';
const REREAD_MS = 600_000;
/** Tolerance for differing clocks. */
const AHEAD_MS = 60_000;
const NOTHING: readonly PlainRumor[] = [];

/** App data that this device has stored. */
export const storedAppDataKey = (communityId: CommunityId | undefined) => [STORED, communityId ?? ''] as const;

export interface AppData {
  /** In no particular order. All callers get the same array until its content changes. */
  readonly entries: readonly PlainRumor[];
  /**
   * Entries whose authors aren't known as members. They may have left before this device noticed, or returned under
   * another key after a ban.
   */
  readonly doubtful: readonly PlainRumor[];
  /** Whether the device's store has been read. */
  readonly isReady: boolean;
  /** Whether the relays are still being read. */
  readonly isLoading: boolean;
  /** The number of relays that couldn't be read completely. */
  readonly failures: number;
}

/**
 * One type of data that a community's members share. Relays are read when they have nothing else to do, or immediately
 * with `isAwaited`.
 */
export function useAppData(community: Community | undefined, appId: AppDataId, isAwaited = false): AppData {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const idHex = community?.idHex;
  const storedKey = storedAppDataKey(idHex);
  const label = idHex ? appDataLabel(appId, idHex) : '';
  const { given, nowMs: judgedMs, timeouts } = useGuestbookRules(community);
  const self = useCurrentUser().user?.pubkey;
  const stored = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: storedKey,
    queryFn: async () => {
      const latestMs = nowMs() + AHEAD_MS;
      // Entries dated later appear with the first change after that time.
      return idHex ? (await loadPlaneRumors(idHex, 'appData')).filter(({ ms }) => ms <= latestMs) : NOTHING;
    },
    enabled: idHex !== undefined,
    staleTime: Infinity,
    structuralSharing: false,
    select: useCallback((rumors: readonly PlainRumor[]) => entriesWith(rumors, label), [label]),
  });
  const relaysKey = (isSoon: boolean) =>
    ['app-data-relays', isSoon, idHex ?? '', community && rootNameOf(community), community?.relays.join(' ')] as const;
  const relays = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: relaysKey(isAwaited),
    // Entries that are newer than the last complete read arrive through the live subscription.
    initialData: () => (queryClient.getQueryData(relaysKey(false)) === 0 ? 0 : undefined),
    initialDataUpdatedAt: () => queryClient.getQueryState(relaysKey(false))?.dataUpdatedAt,
    queryFn: () => (community ? readAppDataPlane(nostr, community, isAwaited ? {} : { maxAgeMs: 0 }) : 0),
    enabled: community !== undefined,
    refetchInterval: REREAD_MS,
    staleTime: REREAD_MS,
  });

  useEffect(() => {
    if (!idHex) return undefined;
    watchStoredPlanes(idHex);
    return subscribeWireScopes((scopes) => {
      if (scopes.has(PLANE_SCOPES.appData(idHex))) readStoredAgain(queryClient, scopes);
    });
  }, [idHex, queryClient]);

  const isSilenced = silencedBy(timeouts, judgedMs);
  const isMember = community ? isByMember(community, given) : () => false;
  const counts = (entry: PlainRumor) => entry.author === self || (isMember(entry) && !isSilenced(entry));
  const isDoubtful = (entry: PlainRumor) => entry.author !== self && !isMember(entry);
  const known = community && stored.data ? stored.data : NOTHING;
  return {
    entries: counted.among(known, counts),
    doubtful: strange.among(known, isDoubtful),
    isReady: stored.isFetched,
    isLoading: relays.isPending,
    failures: relays.data ?? 0,
  };
}

/** The last announcement for which each client has read the store again. */
const answered = new WeakMap<QueryClient, ReadonlySet<string>>();

/** Each message on the screen calls this for the same announcement, and members can cause any number of those. */
function readStoredAgain(queryClient: QueryClient, scopes: ReadonlySet<string>): void {
  if (answered.get(queryClient) === scopes) return;
  answered.set(queryClient, scopes);
  void queryClient.invalidateQueries({ queryKey: [STORED] });
}

const sorted = new WeakMap<readonly PlainRumor[], Map<string, readonly PlainRumor[]>>();

function entriesWith(rumors: readonly PlainRumor[], label: string): readonly PlainRumor[] {
  let known = sorted.get(rumors);
  if (!known) sorted.set(rumors, (known = new Map()));
  const entries = known.get(label) ?? rumors.filter(({ tags }) => isLabelled(tagValue(tags, 'd'), label));
  known.set(label, entries);
  return entries;
}

/** Returns the same array while its content is unchanged, so results memoised by identity stay valid. */
class Selection {
  readonly #last = new WeakMap<readonly PlainRumor[], readonly PlainRumor[]>();

  among(entries: readonly PlainRumor[], isWanted: (entry: PlainRumor) => boolean): readonly PlainRumor[] {
    const known = this.#last.get(entries);
    const left = entries.filter(isWanted);
    if (left.length === entries.length) return entries;
    if (left.length === 0) return NOTHING;
    if (known?.length === left.length && known.every((entry, at) => entry === left[at])) return known;
    this.#last.set(entries, left);
    return left;
  }
}
const counted = new Selection();
const strange = new Selection();
