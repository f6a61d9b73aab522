import { Link2Off } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { openDoor } from '#src/community/admin/invites/open-door.ts';
import { linkSignerOf, revokeInviteLink } from '#src/community/admin/invites/revoke-invite-links.ts';
import { closesCommunity } from '#src/community/admin/invites/use-invite-links.ts';
import { useDiscoverUnlist } from '#src/community/admin/listings/use-discover-unlist.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { DOOR_CLOSES } from './door-closes.ts';

const MESSAGES = messageDescriptorMap({
  revoke: { id: 'inviteDialog.revoke', defaultMessage: 'Revoke' },
  confirmLast: {
    id: 'inviteDialog.confirmRevokeLast',
    defaultMessage:
      "This is the last live invite link. Revoking it makes the community private: new members can then only be added by direct invite, and banning a member changes the community's keys.",
  },
  revoked: { id: 'inviteDialog.linkRevoked', defaultMessage: 'Invite link revoked' },
  revokedPrivate: {
    id: 'inviteDialog.linkRevokedPrivate',
    defaultMessage: 'It can no longer be used to join. This community is now private.',
  },
  revokedDescription: {
    id: 'inviteDialog.linkRevokedDescription',
    defaultMessage: 'It can no longer be used to join.',
  },
});

export interface LinkRevocation {
  /** Asks for confirmation if it closes the community to newcomers. Rejects with a message for the user. */
  readonly revoke: (url: string) => Promise<void>;
  /** The link that is being revoked. */
  readonly revoking: string | undefined;
  /** The caller has to render it. */
  readonly question: ReactNode;
}

/** Revokes one of the user's own invite links. */
export function useRevokeLink(): LinkRevocation {
  const { formatMessage } = useAppIntl();
  const { community, control } = useCommunityPage();
  const { mutateAsync: revokeLink } = useCommunityChange(community, revokeInviteLink);
  const { unlistLinks } = useDiscoverUnlist();
  const [revoking, setRevoking] = useState<string>();
  const [ask, question] = useQuestion();
  const revoke = async (url: string) => {
    const signer = linkSignerOf({ url });
    const isLast = control !== undefined && closesCommunity(control, [signer]);
    const consequences = [
      ...(isLast ? [MESSAGES.confirmLast] : []),
      ...(signer !== undefined && signer === openDoor() ? [DOOR_CLOSES] : []),
    ];
    const wantsIt =
      consequences.length === 0 ||
      (await ask({
        tone: 'destructive',
        icon: <Link2Off />,
        title: `${formatMessage(MESSAGES.revoke)}?`,
        description: consequences.map((text) => formatMessage(text)).join(' '),
        confirmLabel: formatMessage(MESSAGES.revoke),
      }));
    if (!wantsIt) return;
    setRevoking(url);
    try {
      await revokeLink({ url });
      // If this fails, a listing with a dead link remains.
      if (signer) unlistLinks([signer]).catch(() => {});
      toast({
        title: formatMessage(MESSAGES.revoked),
        description: formatMessage(isLast ? MESSAGES.revokedPrivate : MESSAGES.revokedDescription),
      });
    } finally {
      setRevoking(undefined);
    }
  };
  return { question, revoke, revoking };
}
