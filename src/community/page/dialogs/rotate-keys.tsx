import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { openDoor } from '#src/community/admin/invites/open-door.ts';
import { useModeration } from '#src/community/moderation/actions/use-moderation.ts';
import { RotateKeysDialog } from '#src/community/moderation/dialogs/rotate-keys-dialog.tsx';
import { hasOtherInviteRegistries, makerOfLink } from '#src/community/protocol/rules/invite-registries.ts';
import { holdersAmong } from '#src/community/sync/rekey/found-next-root.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  upgraded: { id: 'tavrinePage.upgrade.done', defaultMessage: 'Security upgraded' },
  rotated: { id: 'tavrinePage.rotate.done', defaultMessage: 'Community keys changed' },
  rotatedHint: {
    id: 'tavrinePage.rotate.description',
    defaultMessage: "Everyone still in the community keeps access. The previous keys can't read new messages.",
  },
});

export function RotateKeys({ onClose }: { readonly onClose: () => void }) {
  const { formatMessage } = useAppIntl();
  const { community, control, me, members } = useCommunityPage();
  const { rotateKeys } = useModeration(community, members);
  const isUpgrade = community !== undefined && !community.controlPk;
  const locksOut =
    community !== undefined && control !== undefined && holdersAmong(control.banned, community, control).length > 0;
  return (
    <RotateKeysDialog
      {...{ isUpgrade, locksOut, onClose }}
      memberCount={members.length}
      privateChannelCount={community?.privateChannels.length ?? 0}
      // This device renews the account's own links, including the one that is open to everyone.
      strandsForeignLinks={!locksOut && control && me ? hasOtherInviteRegistries(control, me, undefined) : false}
      endsLinks={locksOut && control.liveInviteLinks.size > 0}
      closesDoor={locksOut && makerOfLink(control, openDoor()) !== undefined}
      onConfirm={async (request) => {
        await rotateKeys(request);
        toast(
          isUpgrade
            ? { title: formatMessage(MESSAGES.upgraded) }
            : { title: formatMessage(MESSAGES.rotated), description: formatMessage(MESSAGES.rotatedHint) },
        );
      }}
    />
  );
}
