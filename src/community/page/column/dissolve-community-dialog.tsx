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
import {
  linkSignerOf,
  ownInviteLinks,
  revokeOwnInviteLinks,
} from '#src/community/admin/invites/revoke-invite-links.ts';
import { type DiscoverUnlist, useDiscoverUnlist } from '#src/community/admin/listings/use-discover-unlist.ts';
import { type OpenCommunityAccess, useCommunityChange } from '#src/community/admin/use-community-change.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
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
  bothFailed: {
    id: 'dissolveMissToast.bothFailed',
    defaultMessage:
      'The community is dissolved, but some of your invite links still work and some of your Discover listings are still up.',
  },
  unlistFailed: {
    id: 'dissolveMissToast.unlistFailed',
    defaultMessage:
      "The community is dissolved and your invite links are revoked, but some of your Discover listings couldn't be removed.",
  },
  revokeFailed: {
    id: 'dissolveMissToast.revokeFailed',
    defaultMessage:
      "The community is dissolved and your Discover listings are removed, but some of your invite links couldn't be revoked and still work.",
  },
  retryAlt: { id: 'dissolveMissToast.retryAlt', defaultMessage: 'Retry taking down invite links and listings' },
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

type Missed = 'links' | 'listings';
/** Removes the remaining links and listings. Resolves to what couldn't be removed. */
type TakeDown = () => Promise<readonly Missed[]>;

interface ListingAccess extends Pick<DiscoverUnlist, 'unlistLinks'> {
  /** The account's links according to the community's entries. */
  readonly registered: readonly Hex64[];
}

async function dissolveWithLinks(
  access: OpenCommunityAccess,
  { registered, unlistLinks }: ListingAccess,
): Promise<{ readonly missed: readonly Missed[]; readonly takeDown: TakeDown }> {
  const revoke = async () => {
    // The community's own list of links can't be changed any more.
    const { failed } = await revokeOwnInviteLinks(access, { skipRegistry: true });
    if (failed > 0) throw new Error('some links still work');
  };
  let signers: readonly Hex64[] | undefined;
  const unlist = async () => {
    signers ??= [...registered, ...(await ownInviteLinks(access)).flatMap((link) => linkSignerOf(link) ?? [])];
    if (signers.length > 0) await unlistLinks(signers);
  };
  const steps = new Map<Missed, () => Promise<void>>([
    ['links', revoke],
    ['listings', unlist],
  ]);
  const takeDown = async () => {
    const left = [...steps];
    const outcomes = await Promise.allSettled(left.map(([, run]) => run()));
    for (const [index, [step]] of left.entries()) if (outcomes[index]?.status === 'fulfilled') steps.delete(step);
    return [...steps.keys()];
  };
  let missed: readonly Missed[] = [];
  await dissolveCommunity(access, {
    retire: async () => {
      missed = await takeDown();
    },
  });
  return { missed, takeDown };
}

/** Uses toasts, because the page has been closed by then. */
function reportMissed(takeDown: TakeDown, missed: readonly Missed[]): void {
  const tryAgain = async () => {
    const still = await takeDown();
    if (still.length === 0) toast({ title: translate(MESSAGES.linksTakenDown) });
    else reportMissed(takeDown, still);
  };
  const [first, second] = missed;
  const text = second ? MISS.bothFailed : first === 'links' ? MISS.revokeFailed : MISS.unlistFailed;
  toast({
    title: translate(MISS.title),
    description: translate(text),
    variant: 'destructive',
    action: (
      <ToastAction altText={translate(MISS.retryAlt)} onClick={() => void tryAgain()}>
        {translate(COMMON_MESSAGES.retry)}
      </ToastAction>
    ),
  });
}
