// Completes an accepted join in the background, until it succeeds or can't succeed any more.
import { syncLog } from '#src/core/debug/sync-log.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import {
  claimJoinAttempt,
  countPendingJoinAttempt,
  dropPendingJoin,
  loadPendingJoins,
  pendingJoinsOf,
  releaseJoinAttempt,
  takeExpiredPendingJoins,
} from '#src/community/sync/list/pending-joins.ts';
import { BannedFromCommunityError, DissolvedCommunityError, isTerminalJoinError } from './join-errors.ts';
import { joinFromInvite, type JoinAccess, type JoinOptions } from './join-from-invite.ts';

const TEXTS = messageDescriptorMap({
  abandoned: { id: 'useCommunityActions.joinAbandoned.title', defaultMessage: "Couldn't join {name}" },
  abandonedHint: {
    id: 'useCommunityActions.joinAbandoned.description',
    defaultMessage: 'OSTREL stopped retrying. Ask for a new invite to try again.',
  },
  banned: { id: 'useCommunityActions.joinFailed.banned', defaultMessage: "You're banned" },
  dissolved: { id: 'useCommunityActions.joinFailed.dissolved', defaultMessage: '{name} was dissolved' },
  unfinished: {
    id: 'useCommunityActions.joinFailed.unfinished',
    defaultMessage: "Couldn't finish joining {name}",
  },
  willRetry: {
    id: 'useCommunityActions.willRetry',
    defaultMessage: 'OSTREL will try again the next time it starts.',
  },
});

interface SettlingJoin extends Pick<JoinOptions, 'entries'> {
  readonly invite: ParsedInviteLink;
  readonly communityId: string;
  readonly name: string;
  /** Whether the user already knows that it takes longer. */
  readonly isQuiet?: boolean;
}

/** Continues after the call and reports the result in toasts. The join must be among the pending ones. */
export async function settleJoin(access: JoinAccess, join: SettlingJoin): Promise<void> {
  const { communityId, entries, invite, isQuiet = false, name } = join;
  const viewer = access.user?.pubkey;
  if (!viewer) return;
  claimJoinAttempt(viewer, communityId);
  // If `true`, the invite is valid, and only the signer or the account's relays kept the join from being saved.
  let isUnsaved = false;
  const changeList: JoinAccess['changeList'] = (action) => {
    isUnsaved = true;
    return access.changeList(action);
  };
  try {
    await joinFromInvite(
      { ...access, changeList },
      { entries, invite, pendingId: communityId, expectedCommunityId: communityId },
    );
    await dropPendingJoin(viewer, communityId);
  } catch (error) {
    const isTerminal = isTerminalJoinError(error);
    const isGivenUp = !isTerminal && !isUnsaved && (await countPendingJoinAttempt(viewer, communityId));
    const outcome = isTerminal ? 'refused' : isGivenUp ? 'failed, given up on' : 'failed, kept for retry';
    const message = reasonOf(error);
    syncLog('list2', `pending join ${communityId.slice(0, 8)} ${outcome}: ${message}`);
    if (isTerminal) {
      await dropPendingJoin(viewer, communityId);
      toast({ title: refusalTitle(error, name), description: message, variant: 'destructive' });
    } else if (isGivenUp) {
      toastJoinAbandoned(name);
    } else {
      releaseJoinAttempt(viewer, communityId);
      if (!isQuiet) toast({ title: translate(TEXTS.unfinished, { name }), description: translate(TEXTS.willRetry) });
    }
  }
}

/** Retries all pending joins that have no attempt in progress, and gives up those that are too old. */
export async function retryPendingJoins(access: JoinAccess, isWanted: () => boolean): Promise<void> {
  const viewer = access.user?.pubkey;
  if (!viewer) return;
  await loadPendingJoins(viewer);
  if (!isWanted()) return;
  for (const { community_id: id, current } of takeExpiredPendingJoins(viewer)) {
    syncLog('list2', `pending join ${id.slice(0, 8)} past its retry bound, given up on`);
    toastJoinAbandoned(current.name);
  }
  for (const { community_id: communityId, current, invite_ref: inviteRef = '' } of pendingJoinsOf(viewer)) {
    if (!claimJoinAttempt(viewer, communityId)) continue;
    const invite = parseInviteLink(inviteRef);
    if (invite) void settleJoin(access, { invite, communityId, name: current.name, isQuiet: true });
    else void dropPendingJoin(viewer, communityId);
  }
}

const toastJoinAbandoned = (name: string): void =>
  void toast({
    title: translate(TEXTS.abandoned, { name }),
    description: translate(TEXTS.abandonedHint),
    variant: 'destructive',
  });

function refusalTitle(error: Error, name: string): string {
  if (error instanceof BannedFromCommunityError) return translate(TEXTS.banned);
  return translate(error instanceof DissolvedCommunityError ? TEXTS.dissolved : TEXTS.abandoned, { name });
}
