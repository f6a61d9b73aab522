import { useQueryClient } from '@tanstack/react-query';
import { useContext, useEffect } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useVisit } from '#src/core/relay/strange-relays.ts';
import { relayGroupsKey } from '../data/group-keys.ts';
import type { GroupsAnswer } from '../data/load-relay-groups.ts';
import { listenToRelay } from '../messages/listen-to-relay.ts';
import { PUT_USER_KIND } from '../model/group-kinds.ts';
import { groupIdOf } from '../model/relay-group.ts';

/** Changes that arrive together cause a single refresh. */
const GATHER_MS = 500;

/** Refreshes the groups of a relay when one was created or changed, or the account was added to one. */
export function useNewGroups(relayUrl: RelayUrl): void {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const me = useContext(CurrentUserContext).user?.pubkey;
  const visit = useVisit(relayUrl);
  useEffect(() => {
    const queryKey = relayGroupsKey(relayUrl);
    const known = () => queryClient.getQueryData<GroupsAnswer>([...queryKey, me ?? null])?.events ?? [];
    let timer: ReturnType<typeof setTimeout> | undefined;
    const readAgain = () => {
      timer = undefined;
      void queryClient.invalidateQueries({ queryKey });
    };
    const stop = listenToRelay(nostr, relayUrl, {
      filters: () => {
        // The list is cached for a day, so groups may have been created since it was loaded.
        const newestSecs = Math.max(...known().map(({ created_at }) => created_at));
        const since = Number.isFinite(newestSecs) ? Math.min(newestSecs, nowSeconds()) : nowSeconds();
        return [
          { kinds: [GROUP_METADATA_KIND], since },
          ...(me ? [{ kinds: [PUT_USER_KIND], '#p': [me], since }] : []),
        ];
      },
      onMessage([type, , event]) {
        if (type !== 'EVENT') return;
        const isKnown =
          event.kind === PUT_USER_KIND
            ? known().some((group) => groupIdOf(group) === tagValue(event.tags, 'h'))
            : known().some(({ id }) => id === event.id);
        if (!isKnown) timer ??= setTimeout(readAgain, GATHER_MS);
      },
    });
    return () => {
      stop();
      clearTimeout(timer);
    };
  }, [me, nostr, queryClient, relayUrl, visit]);
}
