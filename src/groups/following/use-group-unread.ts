import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext, useMemo, useState } from 'react';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { groupReadKey } from '#src/core/names/room-keys.ts';
import { groupScope } from '#src/core/names/wire-scopes.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { StableResults } from '#src/core/stable-results.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { throttled } from '#src/community/sync/history/throttle.ts';
import { readStored } from '../data/read-from-relay.ts';
import { foldGroupUnread, unreadFilters, type UnreadInGroup } from './group-unread.ts';

export interface GroupUnread {
  /** Contains only groups with unread messages. Returns the same map while its content is unchanged. */
  readonly byGroup: ReadonlyMap<string, UnreadInGroup>;
  /** Muted groups don't count. */
  readonly anyUnread: boolean;
  readonly anyMention: boolean;
}

const NO_EVENTS: readonly Rumor[] = [];
/** The minimal interval between updates in busy groups. */
const REFRESH_MS = 1_000;

/** The unread messages in these groups of a relay, as stored on the device. */
export function useGroupUnread(relayUrl: RelayUrl | undefined, groupIds: readonly string[]): GroupUnread {
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const me = useContext(CurrentUserContext).user?.pubkey;
  const { mutedPubkeys } = useMuteList();
  const { isChannelMuted } = useMutes();
  const { readState } = useReadState();
  const { data: info } = useRelayInfo(relayUrl);
  const idList = groupIds.toSorted().join();
  const { data: events = NO_EVENTS } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: unreadKey(relayUrl, idList, me),
    queryFn:
      relayUrl && me && groupIds.length > 0
        ? () => readStored({ eventStore, relay: relayUrl }, unreadFilters(groupIds, me))
        : skipToken,
    staleTime: Infinity,
  });
  // Only changed groups are read again, because a server can have hundreds of which few are busy.
  const changes = useMemo(() => {
    const changed = new Set<string>();
    const readAgain = async () => {
      const ids = [...changed];
      changed.clear();
      const queryKey = unreadKey(relayUrl, idList, me);
      if (!relayUrl || !me) return;
      // A read that is still running may lack the changes.
      if (!queryClient.getQueryData(queryKey)) return void queryClient.invalidateQueries({ queryKey });
      const found = await readStored({ eventStore, relay: relayUrl }, unreadFilters(ids, me));
      const isOther = ({ tags }: Rumor) => !ids.includes(tagValue(tags, 'h') ?? tagValue(tags, 'd') ?? '');
      queryClient.setQueryData<readonly Rumor[]>(queryKey, (known) => known && [...known.filter(isOther), ...found]);
    };
    return { changed, refreshes: throttled(REFRESH_MS, () => void readAgain()) };
  }, [eventStore, queryClient, relayUrl, idList, me]);
  useWireScopes((scopes) => {
    const ids = groupIds.filter((id) => scopes.has(groupScope(id)));
    for (const id of ids) changes.changed.add(id);
    if (ids.length > 0) changes.refreshes.ring();
  });

  const [maps] = useState(
    () => new StableResults((_, entries: readonly (readonly [string, UnreadInGroup])[]) => new Map(entries)),
  );
  const lastReadSecs = (id: string) => readState[groupReadKey(relayUrl ?? '', id)] ?? 0;
  const unread = foldGroupUnread(events, { me: me ?? '', groupIds, mutedPubkeys, lastReadSecs }, info);
  const byGroup = maps.get('', [...unread]);
  return {
    byGroup,
    anyUnread: [...byGroup.keys()].some((id) => !isChannelMuted(relayUrl ?? '', id)),
    anyMention: [...byGroup.values()].some(({ mention }) => mention),
  };
}

const unreadKey = (relayUrl: RelayUrl | undefined, idList: string, me: string | undefined) =>
  ['nip29', 'unread', relayUrl, idList, me] as const;
