import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ToastAction } from '#src/shell/ui/toasts/toast-action.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useGuestbookModeration } from '#src/community/admin/guestbook/use-guestbook-moderation.ts';
import { openDoor } from '#src/community/admin/invites/open-door.ts';
import { keepsRoles } from '#src/community/moderation/actions/take-standing.ts';
import { useModeration } from '#src/community/moderation/actions/use-moderation.ts';
import { BanMemberDialog } from '#src/community/moderation/dialogs/ban-member-dialog.tsx';
import { KickMembersDialog, keptRolesText } from '#src/community/moderation/dialogs/kick-members-dialog.tsx';
import { MemberNicknameDialog } from '#src/community/moderation/dialogs/member-nickname-dialog.tsx';
import { hasOtherInviteRegistries, makerOfLink } from '#src/community/protocol/rules/invite-registries.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { type MembersDialog, type PersonDialog, useOpenPageDialog } from '#src/community/view/page-dialogs.ts';

const MESSAGES = messageDescriptorMap({
  kicked: { id: 'tavrinePage.kick.done', defaultMessage: 'Member kicked' },
  kickedHint: {
    id: 'tavrinePage.kick.description',
    defaultMessage: "They're off the member list, but can rejoin from an invite.",
  },
  banned: { id: 'tavrinePage.ban.done', defaultMessage: 'Member banned' },
  silenced: {
    id: 'tavrinePage.ban.silenced',
    defaultMessage: 'They are silenced for everyone in this community.',
  },
  rotationIncomplete: {
    id: 'tavrinePage.ban.rotationIncomplete',
    defaultMessage: "They can't write here any more, but may still read: changing the keys didn't finish. Try again.",
  },
});
const SEVERAL = messageDescriptorMap({
  kicked: {
    id: 'membersView.kicked',
    defaultMessage: '{count, plural, one {Kicked # member} other {Kicked # members}}',
  },
  banned: {
    id: 'membersView.banned',
    defaultMessage: '{count, plural, one {Banned # member} other {Banned # members}}',
  },
  silenced: {
    id: 'membersView.bannedSilenced',
    defaultMessage: 'They are silenced for everyone in this community.',
  },
  rotationPending: {
    id: 'membersView.bannedPending',
    defaultMessage: "They're silenced; the final lock-out will finish on your next visit.",
  },
});

interface Closing {
  readonly onClose: () => void;
}

export function BanDialog({ ineligible, onClose, onDone, targets }: MembersDialog & Closing) {
  const { formatMessage } = useAppIntl();
  const openDialog = useOpenPageDialog();
  const { community, control, me, members } = useCommunityPage();
  const { banMany, canRekey } = useModeration(community, members);
  const door = openDoor();
  const keepsKeys = control !== undefined && me !== undefined && hasOtherInviteRegistries(control, me, door, targets);
  const willRotate = canRekey && control !== undefined && !keepsKeys;
  const doorMaker = control && makerOfLink(control, door);
  const closesDoor = doorMaker !== undefined && (willRotate || targets.includes(doorMaker));
  // The retry is safe, because banned members never receive new keys.
  const again = formatMessage(COMMON_MESSAGES.tryAgain);
  const retry = (
    <ToastAction altText={again} onClick={() => openDialog({ kind: 'rotateKeys' })}>
      {again}
    </ToastAction>
  );
  return (
    <BanMemberDialog
      {...{ closesDoor, ineligible, keepsKeys, targets, willRotate }}
      onClose={onClose}
      onConfirm={async (request) => {
        const { banned, publicBan, rekeyed } = await banMany(request);
        onDone?.();
        const isWhole = rekeyed || publicBan;
        toast(
          targets.length > 1
            ? {
                title: formatMessage(SEVERAL.banned, { count: banned.length }),
                description: formatMessage(isWhole ? SEVERAL.silenced : SEVERAL.rotationPending),
              }
            : {
                title: formatMessage(MESSAGES.banned),
                description: formatMessage(isWhole ? MESSAGES.silenced : MESSAGES.rotationIncomplete),
                ...(!isWhole && { action: retry }),
              },
        );
      }}
    />
  );
}

export function KickDialog({ ineligible, onClose, onDone, targets }: MembersDialog & Closing) {
  const { formatMessage } = useAppIntl();
  const { community, control, me, members } = useCommunityPage();
  const { kickMany } = useModeration(community, members);
  const keepingRoles = control && me ? targets.filter((target) => keepsRoles(control, me, target)).length : 0;
  return (
    <KickMembersDialog
      {...{ ineligible, keepingRoles, targets }}
      onClose={onClose}
      onConfirm={async (request) => {
        const outcome = await kickMany(request);
        if (outcome.failed.length === 0) {
          onDone?.();
          const count = targets.length - outcome.skipped.length;
          const title = targets.length > 1 ? formatMessage(SEVERAL.kicked, { count }) : formatMessage(MESSAGES.kicked);
          toast({
            title,
            description: keptRolesText(keepingRoles, targets.length) ?? formatMessage(MESSAGES.kickedHint),
          });
        }
        return outcome;
      }}
    />
  );
}

export function NicknameDialog({ onClose, pubkey }: PersonDialog & Closing) {
  const { community, me } = useCommunityPage();
  const { nicknames, setNickname } = useGuestbookModeration(community);
  return (
    <MemberNicknameDialog
      {...{ pubkey, onClose }}
      isSelf={pubkey === me}
      initial={nicknames?.get(pubkey) ?? ''}
      onSubmit={async (nickname) => setNickname(pubkey, nickname)}
    />
  );
}
