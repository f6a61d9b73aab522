import { Bomb } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { dissolveCommunity } from '#src/community/admin/dissolve-community.ts';
import { useDiscoverUnlist } from '#src/community/admin/listings/use-discover-unlist.ts';
import { type OpenCommunityAccess, useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { type ListingAccess, type Missed, planTakeDown, reportMissed, type TakeDown } from './take-down-community.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'dissolveCommunityDialog.title', defaultMessage: 'Dissolve {name}?' },
  confirm: {
    id: 'tavrinePage.dissolve.confirm',
    defaultMessage:
      'Permanently dissolve this community for everyone? This cannot be undone. Your invite links will be revoked and your Discover listings removed.',
  },
  dissolve: { id: 'tavrinePage.communityMenu.dissolve', defaultMessage: 'Dissolve community' },
  done: { id: 'tavrinePage.dissolve.done', defaultMessage: 'Community dissolved' },
  failed: { id: 'tavrinePage.dissolve.failed', defaultMessage: "Couldn't dissolve" },
});
/** Open while rendered. */
export function DissolveCommunityDialog({ onClose }: { readonly onClose: () => void }) {
  const { formatMessage } = useAppIntl();
  const { community, control, me, name } = useCommunityPage();
  const { unlistLinks } = useDiscoverUnlist();
  const { isPending, mutateAsync: dissolve } = useCommunityChange(community, dissolveWithLinks);
  const navigate = useNavigate();
  const confirm = async () => {
    try {
      const registered = (me && control?.registriesByCreator.get(me)) || [];
      const { missed, takeDown } = await dissolve({ registered, unlistLinks });
      if (missed.length > 0) reportMissed(takeDown, missed);
      else toast({ title: formatMessage(MESSAGES.done) });
      await navigate('/');
    } catch (error) {
      toastFailure(formatMessage(MESSAGES.failed), error);
      onClose();
    }
  };
  return (
    <ConfirmDialog
      tone="destructive"
      icon={<Bomb />}
      title={formatMessage(MESSAGES.title, { name })}
      description={formatMessage(MESSAGES.confirm)}
      confirmLabel={formatMessage(MESSAGES.dissolve)}
      busy={isPending}
      onCancel={() => !isPending && onClose()}
      onConfirm={() => void confirm()}
    />
  );
}

async function dissolveWithLinks(
  access: OpenCommunityAccess,
  listings: ListingAccess,
): Promise<{ readonly missed: readonly Missed[]; readonly takeDown: TakeDown }> {
  const takeDown = planTakeDown(access, listings);
  let missed: readonly Missed[] = [];
  await dissolveCommunity(access, {
    retire: async () => {
      missed = await takeDown();
    },
  });
  return { missed, takeDown };
}
