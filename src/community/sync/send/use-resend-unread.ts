import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { sleep } from '#src/core/clock.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { Community } from '#src/community/protocol/types.ts';
import { foldKnownControl } from '../control/fold-control.ts';
import { lostRootOf } from '../list/join-material.ts';
import { useCommunityListEntry } from '../list/use-communities.ts';
import { carryLateEditions } from '../rekey/carry-late-editions.ts';
import { channelKeysSignature } from '../rekey/follow-channel-keys.ts';
import { useLocalSecretKey } from '../store/local/use-local-secret-key.ts';
import { resendUnreadMessages } from './resend-unread-messages.ts';
import { useChannelDelivery } from './use-channel-delivery.ts';

/** Delay, because the community's entries may arrive after its new root. */
const WAIT_MS = 5_000;

/** After each key change, sends messages and edits again that this account wrote too late under the old key. */
export function useResendUnread(community: Community): void {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const settings = useSettings(['definitions', 'definitionsAutoAttach']);
  const queryClient = useQueryClient();
  const localSecret = useLocalSecretKey();
  const delivery = useChannelDelivery();
  const entry = useCommunityListEntry(community.idHex);
  /** Resolves to whether all could be checked. */
  const resend = useEffectEvent(async () => {
    if (!user) return true;
    await carryLateEditions(pool, community, user.pubkey).catch(() => {}); // The next visit tries again.
    const state = await foldKnownControl(community);
    if (!state || state.incomplete.size > 0) return false;
    const lostRoot = entry && lostRootOf(entry);
    await resendUnreadMessages({ user, community, state, settings, queryClient, delivery, localSecret, lostRoot });
    return true;
  });
  const keys = `${community.rootEpoch} ${community.refounder ?? ''} ${channelKeysSignature(community)}`;
  useEffect(() => {
    const end = new AbortController();
    const resendOnce = async () => {
      for (let waitMs = WAIT_MS; ; waitMs *= 2) {
        await sleep(waitMs, end.signal);
        if (end.signal.aborted || (await resend().catch(() => false))) return;
      }
    };
    void resendOnce();
    return () => end.abort();
  }, [keys]);
}
