import { useQueryClient } from '@tanstack/react-query';
import { useEffect, type ReactNode } from 'react';
import { namesServer } from '#src/accounts/lists/groups/group-list.ts';
import { useIsListedServer } from '#src/accounts/lists/groups/use-is-listed-server.ts';
import { useUserGroupList } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { introduceTo, useVisit, visitAsStranger } from '#src/core/relay/strange-relays.ts';
import { AwaitedPage } from '#src/shell/ui/parts/awaited-page.tsx';
import { useCommunityList } from '#src/community/sync/list/use-community-list.ts';

export interface ServerVisitProps {
  readonly relayUrl: RelayUrl;
  /** Everything that uses the server. */
  readonly children: ReactNode;
}

/** Around the pages of a server. Without a place in the account's lists, it doesn't learn who visits it. */
export function ServerVisit({ children, relayUrl }: ServerVisitProps) {
  const queryClient = useQueryClient();
  const isListed = useIsListedServer(useCurrentUser().user?.pubkey, relayUrl);
  const isOfCommunity = useCommunityRelays().has(relayUrl);
  // If the list has a part that this signer can't decrypt, the device has no copy of it.
  const { data: list } = useUserGroupList();
  const isChosen = isOfCommunity || (list && namesServer(list, relayUrl)) || isListed;
  const visit = useVisit(relayUrl);
  useEffect(() => {
    if (isChosen) introduceTo(relayUrl);
    return isChosen === false ? visitAsStranger(relayUrl) : undefined;
  }, [isChosen, relayUrl]);
  useEffect(() => {
    if (visit !== 'stranger') return undefined;
    // Requests about the account were left out.
    return () => void queryClient.invalidateQueries({ predicate: ({ queryKey }) => queryKey.includes(relayUrl) });
  }, [queryClient, relayUrl, visit]);
  return isChosen || visit ? children : <AwaitedPage />;
}

/** Those of the account's communities know it already. */
function useCommunityRelays(): ReadonlySet<string | undefined> {
  const entries = useCommunityList().data?.list.entries ?? [];
  return new Set(entries.flatMap(({ current }) => current.relays.map((url) => normalizeRelayUrl(url))));
}
