import { reasonOr } from '#src/core/reason-of.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { MAIN_CHAT_ROUTE } from '#src/shell/routes/home-route.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import {
  useAcceptDirectInvite,
  useDeclineDirectInvite,
} from '#src/community/admin/invites/received/answer-direct-invite.ts';
import type { DirectInvite } from '#src/community/admin/invites/received/direct-invites.ts';
import { BannedFromCommunityError, DissolvedCommunityError } from '#src/community/admin/join/join-errors.ts';
import { InviteDetail } from './invite-detail.tsx';

const MESSAGES = messageDescriptorMap({
  joined: { id: 'invitesPage.toast.joined', defaultMessage: 'Joined encrypted community' },
  bannedTitle: { id: 'invitesPage.toast.bannedTitle', defaultMessage: "You're banned" },
  bannedDescription: { id: 'invitesPage.toast.bannedDescription', defaultMessage: "You can't join this community." },
  dissolved: { id: 'invitesPage.toast.dissolved', defaultMessage: '{name} was dissolved' },
  joinFailed: { id: 'invitesPage.toast.joinFailed', defaultMessage: "Couldn't join" },
  declineFailed: { id: 'invitesPage.toast.declineFailed', defaultMessage: "Couldn't decline the invite" },
  unknownError: { id: 'invitesPage.toast.unknownError', defaultMessage: 'Unknown error' },
});

export interface DirectInviteDetailProps {
  readonly invite: DirectInvite;
  /** Called when the user has answered, or wants to do so later. */
  readonly onDone: () => void;
  readonly onBack: () => void;
}

/** A received invite, with buttons to answer it. */
export function DirectInviteDetail({ invite, onBack, onDone }: DirectInviteDetailProps) {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { bundle, catchUp, communityId, isRequest, name, receivedAt, sender } = invite;
  const accept = useAcceptDirectInvite(communityId);
  const decline = useDeclineDirectInvite();
  const fail = (title: string, description?: string) =>
    void toast({ title, ...(description && { description }), variant: 'destructive' });
  const textOf = (error: unknown) => reasonOr(error, formatMessage(MESSAGES.unknownError));

  const refuse = async () => {
    try {
      // Keys that aren't wanted now can be added later.
      if (!catchUp) await decline.mutateAsync(invite);
      onDone();
    } catch (error) {
      fail(formatMessage(MESSAGES.declineFailed), textOf(error));
    }
  };
  const take = async () => {
    try {
      await accept.mutateAsync(invite);
      toast({ title: formatMessage(MESSAGES.joined), description: name });
      await navigate(MAIN_CHAT_ROUTE);
    } catch (error) {
      if (error instanceof BannedFromCommunityError) {
        fail(formatMessage(MESSAGES.bannedTitle), formatMessage(MESSAGES.bannedDescription));
        await refuse();
      } else if (error instanceof DissolvedCommunityError) {
        fail(formatMessage(MESSAGES.dissolved, { name }), error.message);
        await refuse();
      } else fail(formatMessage(MESSAGES.joinFailed), textOf(error));
    }
  };
  return (
    <InviteDetail
      {...{ bundle, communityId, isRequest, name, onBack, receivedAt, sender }}
      isCatchUp={catchUp}
      accepting={accept.isPending}
      declining={decline.isPending}
      onAccept={() => void take()}
      onDecline={() => void refuse()}
    />
  );
}
