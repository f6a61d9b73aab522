import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { communityGuestbookScope } from '#src/core/names/wire-scopes.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { subscribeWireScopes } from '#src/core/store/wire-bus.ts';
import { secretKv } from '#src/core/vault/secret-kv.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { loadWriterKeys } from '../keys/writer-keys.ts';
import { readDissolvedAt } from '../control/dissolution.ts';
import { useControlState } from '../control/use-control-state.ts';
import { useLocalSecretKey } from '../store/local/use-local-secret-key.ts';
import type { ChannelSender } from './channel-sender.ts';
import { refreshOwnGuestbook } from './own-guestbook.ts';
import { useChannelDelivery } from './use-channel-delivery.ts';

/** Everything needed to write in a channel. `undefined` without a login or an open channel. */
export function useChannelSender(
  community: Community | undefined,
  channel: CommunityChannel | undefined,
): ChannelSender | undefined {
  const { user } = useCurrentUser();
  const settings = useSettings(['definitions', 'definitionsAutoAttach']);
  const queryClient = useQueryClient();
  const localSecret = useLocalSecretKey();
  const delivery = useChannelDelivery();
  const { data: state } = useControlState(community, false);
  const pubkey = user?.pubkey;
  // Loaded in advance, so that sent messages appear immediately.
  useEffect(() => {
    if (!community || !pubkey) return undefined;
    const refresh = () => void refreshOwnGuestbook(community, pubkey).catch(() => {});
    void readDissolvedAt(community.idHex);
    void loadWriterKeys(secretKv(getLocalDb().kv));
    refresh();
    return subscribeWireScopes((scopes) => {
      if (scopes.has(communityGuestbookScope(community.idHex))) refresh();
    });
  }, [community, pubkey]);
  if (!user || !community || !channel) return undefined;
  return { user, community, channel, state, settings, queryClient, delivery, localSecret };
}
