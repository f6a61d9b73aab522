import { Bomb } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { ToastAction } from '#src/shell/ui/toasts/toast-action.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { dissolveCommunity } from '#src/community/admin/dissolve-community.ts';
import { revokeOwnInviteLinks } from '#src/community/admin/invites/revoke-invite-links.ts';
import { type OpenCommunityAccess, useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'dissolveCommunityDialog.title', defaultMessage: 'Dissolve {name}?' },
  confirm: {
    id: 'tavrinePage.dissolve.confirm',
    defaultMessage:
      'Permanently dissolve this community for everyone? This cannot be undone. Your invite links will be revoked and your Discover listings removed.',
  },
  dissolve: { id: 'tavrinePage.communityMenu.dissolve', defaultMessage: 'Dissolve community' },
  done: { id: 'tavrinePage.dissolve.done', defaultMessage: 'Community dissolved' },
  linksTakenDown: {
    id: 'tavrinePage.dissolve.linksTakenDown',
    defaultMessage: 'Invite links and listings taken down',
  },
  failed: { id: 'tavrinePage.dissolve.failed', defaultMessage: "Couldn't dissolve" },
});
const MISS = messageDescriptorMap({
  title: {
    id: 'dissolveMissToast.title',
    defaultMessage: 'Community dissolved, but not everything was taken down',
  },
  revokeFailed: {
    id: 'dissolveMissToast.revokeFailed',
    defaultMessage:
      "The community is dissolved and your Discover listings are removed, but some of your invite links couldn't be revoked and still work.",
  },
  retryAlt: { id: 'dissolveMissToast.retryAlt', defaultMessage: 'Retry taking down invite links and listings' },
});

/** Open as long as it is rendered. */
export function DissolveCommunityDialog({ onClose }: { readonly onClose: () => void }) {
  const { formatMessage } = useAppIntl();
  const { community, name } = useCommunityPage();
  const { isPending, mutateAsync: dissolve } = useCommunityChange(community, dissolveWithLinks);
  const navigate = useNavigate();
  const confirm = async () => {
    try {
      const retry = await dissolve();
      if (retry) tellMissed(retry);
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

/** Tries again what is left of the links. Whether all are gone now. */
type RetryLinks = () => Promise<boolean>;

async function dissolveWithLinks(access: OpenCommunityAccess): Promise<RetryLinks | undefined> {
  // Nobody can change the community's own list of links any more.
  const revoke = async () => (await revokeOwnInviteLinks(access, { skipRegistry: true })).failed === 0;
  let isClean = false;
  await dissolveCommunity(access, {
    retire: async () => {
      isClean = await revoke();
    },
  });
  return isClean ? undefined : revoke;
}

/** The page that asked is gone by then. */
function tellMissed(retry: RetryLinks): void {
  const tryAgain = async () => {
    const isClean = await retry().catch(() => false);
    if (isClean) toast({ title: translate(MESSAGES.linksTakenDown) });
    else tellMissed(retry);
  };
  toast({
    title: translate(MISS.title),
    description: translate(MISS.revokeFailed),
    variant: 'destructive',
    action: (
      <ToastAction altText={translate(MISS.retryAlt)} onClick={() => void tryAgain()}>
        {translate(COMMON_MESSAGES.retry)}
      </ToastAction>
    ),
  });
}
