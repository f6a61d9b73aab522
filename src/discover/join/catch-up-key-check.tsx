import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { takeChannelKeys } from '#src/community/admin/invites/received/answer-direct-invite.ts';
import { setCatchUpVerdict } from '#src/community/admin/invites/received/catch-up-judgements.ts';
import type { DirectInvite } from '#src/community/admin/invites/received/direct-invites.ts';
import {
  type CatchUpJudgement,
  catchUpNeedsUser,
  catchUpVerdict,
} from '#src/community/admin/invites/received/judge-catch-up.ts';
import { DissolvedCommunityError } from '#src/community/admin/join/join-errors.ts';
import { heldKeyState } from '#src/community/protocol/invites/channels-in-bundle.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { invalidateControlQuery } from '#src/community/sync/control/control-rumors.ts';
import { readControlPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useCommunity, useCommunityListEntry } from '#src/community/sync/list/use-communities.ts';
import { useCommunityListActions } from '#src/community/sync/list/use-community-list-actions.ts';
import { refreshState } from '#src/community/sync/rekey/refresh-state.ts';
import { wereNewKeysDeleted } from '#src/community/sync/rekey/were-new-keys-deleted.ts';
import { isCurrentRoot } from '#src/community/sync/wire/check-keys.ts';

const MESSAGES = messageDescriptorMap({
  channelsAdded: {
    id: 'directInviteNotifier.channelsAdded',
    defaultMessage: '{count, plural, one {Channel added} other {# channels added}}',
  },
  channelsAddedDescription: {
    id: 'directInviteNotifier.channelsAddedDescription',
    defaultMessage: '{channels} in {community}',
  },
});

const UNDECIDED: CatchUpJudgement = { verdict: 'no-fold', channelIds: [] };
const READ_AGAIN_MS = 4_000;
const ASK_AFTER_MS = 20_000;
const RETRY_MS = 60_000;

/**
 * Adopts channel keys from senders who are allowed to share them, and leaves doubtful ones to the user. Waits before
 * asking, because the role that would settle a doubt may still be loading.
 */
export function CatchUpKeyCheck({ invite }: { readonly invite: DirectInvite }) {
  const { bundle, communityId, sender, wrapId } = invite;
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const entry = useCommunityListEntry(communityId);
  const community = useCommunity(communityId);
  const { data: state } = useControlState(community);
  const [hasWaited, setWaited] = useState(false);
  const judgement = user && entry ? catchUpVerdict(state, user.pubkey, sender, bundle, heldKeyState(entry)) : UNDECIDED;
  const isInDoubt = catchUpNeedsUser(judgement.verdict) && !hasWaited;
  const reported = isInDoubt ? UNDECIDED : judgement;

  useEffect(() => setCatchUpVerdict(wrapId, reported), [wrapId, reported]);
  useEffect(() => {
    if (!isInDoubt || !community) return undefined;
    const readAgain = () =>
      readControlPlane(pool, community)
        .then(() => invalidateControlQuery(queryClient, community.idHex))
        .catch(() => {}); // The user decides.
    const timers = [setTimeout(() => void readAgain(), READ_AGAIN_MS), setTimeout(() => setWaited(true), ASK_AFTER_MS)];
    return () => timers.forEach(clearTimeout);
  }, [isInDoubt, community, pool, queryClient]);
  useAdoption(invite, judgement, state);
  return null;
}

function useAdoption(
  invite: DirectInvite,
  { channelIds: offered, verdict }: CatchUpJudgement,
  state: ControlState | undefined,
): void {
  const { formatList, formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const { mutateAsync: changeList } = useCommunityListActions();
  const entry = useCommunityListEntry(invite.communityId);
  const community = useCommunity(invite.communityId);
  const isBegun = useRef(false);
  const [failures, setFailures] = useState(0);
  const adopt = useEffectEvent(async () => {
    if (!entry || !community || !state || !user || isBegun.current) return;
    isBegun.current = true;
    try {
      const { bundle, sender } = invite;
      // Members who were banned since the last visit still have the keys to send such invites.
      const newest = await refreshState(pool, community, state);
      const { channelIds, verdict: present } = catchUpVerdict(newest, user.pubkey, sender, bundle, heldKeyState(entry));
      if (present !== 'adopt') {
        isBegun.current = false;
        await invalidateControlQuery(queryClient, community.idHex);
        return;
      }
      // They can also have relays delete their ban, and a wrong key would replace the right one for good.
      const isSure =
        sender === community.owner ||
        ((await isCurrentRoot(pool, community)) && !(await wereNewKeysDeleted(pool, community)));
      if (!isSure) throw new Error('The sender may have been banned');
      const names = await takeChannelKeys({ changeList, pool }, invite, entry, channelIds);
      const channels = formatList(names.map((name) => `#${name}`));
      toast({
        title: formatMessage(MESSAGES.channelsAdded, { count: names.length }),
        description: formatMessage(MESSAGES.channelsAddedDescription, { channels, community: invite.name }),
      });
      // A new role may later allow another of the offered channels.
      isBegun.current = false;
    } catch (error) {
      if (error instanceof DissolvedCommunityError) return;
      isBegun.current = false;
      setFailures((count) => count + 1);
    }
  });
  const ids = offered.join();
  useEffect(() => {
    if (verdict !== 'adopt') return undefined;
    const timer = setTimeout(() => void adopt(), failures > 0 ? RETRY_MS : 0);
    return () => clearTimeout(timer);
  }, [verdict, ids, entry, failures]);
}
