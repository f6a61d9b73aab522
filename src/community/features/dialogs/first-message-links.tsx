import { useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { watchUnsent } from '#src/core/publish/watch-unsent.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community } from '#src/community/protocol/types.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { useSavedCommunityEntries } from '#src/community/sync/list/use-communities.ts';
import { outboxReady } from '#src/community/sync/outbox/channel-outbox.ts';
import { dialogsToLink, linkFirstMessage } from './link-first-message.ts';

/** Ends what a dialog that was closed early has left undone. */
export const FirstMessageLinks = () =>
  useSavedCommunityEntries()
    .flatMap((entry) => communityFromEntry(entry) ?? [])
    .map((community) => <LinkFirstMessages key={community.idHex} community={community} />);

export function LinkFirstMessages({ community }: { readonly community: Community }): null {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const me = user?.pubkey;
  const { idHex } = community;
  const link = useEffectEvent(() => {
    if (!user) return;
    for (const dialogId of dialogsToLink(idHex, user.pubkey)) {
      void linkFirstMessage({ community, pool, user }, dialogId).catch(() => {}); // The next try does it.
    }
  });
  useEffect(() => {
    if (!me) return undefined;
    return watchUnsent({
      ready: outboxReady,
      isWaiting: () => dialogsToLink(idHex, me).length > 0,
      send: () => link(),
    });
  }, [idHex, me]);
  return null;
}
