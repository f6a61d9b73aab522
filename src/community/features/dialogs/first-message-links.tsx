import { useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { watchUnsent } from '#src/core/publish/watch-unsent.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { useSavedCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import { outboxReady } from '#src/community/sync/outbox/channel-outbox.ts';
import { useLocalSecretKey } from '#src/community/sync/store/local/use-local-secret-key.ts';
import { emptyDeletedAnchors } from './empty-deleted-anchors.ts';
import { dialogsToLink, linkFirstMessage } from './link-first-message.ts';

/**
 * Links dialogs to their first message if the user closed them too early, and cleans up when a first message is
 * deleted.
 */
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
      void linkFirstMessage({ community, pool, user }, dialogId).catch(() => {}); // The next attempt repeats it.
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

  const { data: control } = useControlState(community, false);
  const localSecret = useLocalSecretKey();
  const isKnown = control !== undefined;
  const empty = useEffectEvent(async () => {
    if (!user || !control) return;
    const access = { community, control, localSecret, pool, user };
    await runSerialByKey(`emptied anchors ${idHex}`, () => emptyDeletedAnchors(access));
  });
  useEffect(() => {
    if (!me || !isKnown) return undefined;
    let isRefused = false;
    const tryNow = () => {
      // After the user has refused to sign, asks again only at the next visit.
      if (!isRefused) empty().catch(() => (isRefused = true));
    };
    tryNow();
    return subscribeWireScopes((scopes) => {
      if (scopes.has(channelScope(MAIN_CHANNEL_ID))) tryNow();
    });
  }, [idHex, isKnown, me]);
  return null;
}
