import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useModeration } from '#src/community/moderation/actions/use-moderation.ts';
import { RotateKeysDialog } from '#src/community/moderation/dialogs/rotate-keys-dialog.tsx';
import { hasOtherInviteRegistries } from '#src/community/protocol/rules/invite-registries.ts';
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
  return (
    <RotateKeysDialog
      {...{ isUpgrade, onClose }}
      memberCount={members.length}
      privateChannelCount={community?.privateChannels.length ?? 0}
      strandsForeignLinks={control !== undefined && me !== undefined && hasOtherInviteRegistries(control, me)}
      onConfirm={async (onProgress) => {
        await rotateKeys({ onProgress });
        toast(
          isUpgrade
            ? { title: formatMessage(MESSAGES.upgraded) }
            : { title: formatMessage(MESSAGES.rotated), description: formatMessage(MESSAGES.rotatedHint) },
        );
      }}
    />
  );
}
