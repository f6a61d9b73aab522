import { Compass, TriangleAlert } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, Dialog, DialogDescription } from '#src/shell/ui/overlays/dialog.tsx';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { createInviteLink } from '#src/community/admin/invites/create-invite-link.ts';
import { linkSignerOf } from '#src/community/admin/invites/revoke-invite-links.ts';
import {
  useCreatorInviteList,
  useOwnInviteLinks,
  usePresentInviteLinks,
} from '#src/community/admin/invites/use-invite-links.ts';
import { useDiscoverListings } from '#src/community/admin/listings/use-discover-listings.ts';
import { useDiscoverUnlist } from '#src/community/admin/listings/use-discover-unlist.ts';
import { useListCommunity } from '#src/community/admin/listings/use-list-community.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { CommunityIcon } from './community-icon.tsx';
import { CommunityPicker } from './community-picker.tsx';
import { useShareEligibility } from './use-share-eligibility.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'shareToDiscoverDialog.title', defaultMessage: 'Share to Discover' },
  heading: { id: 'shareToDiscoverDialog.heading', defaultMessage: 'share to discover' },
  description: {
    id: 'shareToDiscoverDialog.description',
    defaultMessage: 'List a community publicly so anyone browsing Discover can find and join it.',
  },
  checkingPermissions: { id: 'shareToDiscoverDialog.checkingPermissions', defaultMessage: 'Checking permissions…' },
  notEligible: {
    id: 'shareToDiscoverDialog.notEligible',
    defaultMessage: "Only this community's owner or an admin can share it to Discover.",
  },
  thisCommunity: { id: 'shareToDiscoverDialog.thisCommunity', defaultMessage: 'this community' },
  isListed: { id: 'shareToDiscoverDialog.isListed', defaultMessage: 'is listed publicly on Discover' },
  willBeListed: { id: 'shareToDiscoverDialog.willBeListed', defaultMessage: 'will be listed publicly on Discover' },
  stayCurrent: {
    id: 'shareToDiscoverDialog.stayCurrent',
    defaultMessage: 'Its name and images come from the community itself, so the listing stays current as they change.',
  },
  publicWarningTitle: {
    id: 'shareToDiscoverDialog.publicWarningTitle',
    defaultMessage: 'Invite links make communities public',
  },
  publicWarning: {
    id: 'shareToDiscoverDialog.publicWarning',
    defaultMessage:
      "Anyone who gets the link can read every message sent up to this point in the community's public channels.",
  },
  secretNotice: {
    id: 'shareToDiscoverDialog.secretNotice',
    defaultMessage:
      'Sharing publishes an invite link from your account, including its secret, so anyone can find and join.',
  },
});
const ACTIONS = messageDescriptorMap({
  working: { id: 'shareToDiscoverDialog.working', defaultMessage: 'Working…' },
  update: { id: 'shareToDiscoverDialog.update', defaultMessage: 'Update listing' },
  sharePublicly: { id: 'shareToDiscoverDialog.sharePublicly', defaultMessage: 'Share publicly' },
  unpublish: { id: 'shareToDiscoverDialog.unpublish', defaultMessage: 'Unpublish from Discover' },
  confirmPublicTitle: {
    id: 'shareToDiscoverDialog.confirmPublicTitle',
    defaultMessage: 'Are you sure you want to make this community\u00A0public?',
  },
  confirmTitle: { id: 'shareToDiscoverDialog.confirmTitle', defaultMessage: 'Share this community to Discover?' },
  confirmDescription: {
    id: 'shareToDiscoverDialog.confirmDescription',
    defaultMessage:
      'The listing publishes the invite link, including its secret, from your account, so anyone can find and join.',
  },
  confirmPublic: { id: 'shareToDiscoverDialog.confirmPublic', defaultMessage: 'Make Room Public and Share' },
  confirmShare: { id: 'shareToDiscoverDialog.confirmShare', defaultMessage: 'Share Publicly' },
  shared: { id: 'shareToDiscoverDialog.shared', defaultMessage: 'Shared to Discover' },
  sharedDescription: {
    id: 'shareToDiscoverDialog.sharedDescription',
    defaultMessage: '{name} is now publicly listed.',
  },
  shareFailed: { id: 'shareToDiscoverDialog.shareFailed', defaultMessage: "Couldn't share the community." },
  unpublished: { id: 'shareToDiscoverDialog.unpublished', defaultMessage: 'Unpublished from Discover' },
  unpublishedDescription: {
    id: 'shareToDiscoverDialog.unpublishedDescription',
    defaultMessage: '{name} is no longer listed by you.',
  },
  unpublishFailed: {
    id: 'shareToDiscoverDialog.unpublishFailed',
    defaultMessage: "Couldn't unpublish the listing.",
  },
});

export interface ShareToDiscoverDialogProps {
  /** If omitted, the user selects one first. */
  readonly communityId?: Hex64 | undefined;
  readonly onClose: () => void;
}

export function ShareToDiscoverDialog({ communityId, onClose }: ShareToDiscoverDialogProps) {
  const { formatMessage } = useAppIntl();
  const [chosen, setChosen] = useState(communityId);
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title)}>
        <div className="dialog-header">
          <img src="/logo.svg" alt="" className="mb-2.5 size-18" />
          <h2 className="chrome-title">{formatMessage(MESSAGES.heading)}</h2>
          <DialogDescription className="text-balance">{formatMessage(MESSAGES.description)}</DialogDescription>
        </div>
        {chosen ? <SharePanel idHex={chosen} onDone={onClose} /> : <CommunityPicker onSelect={setChosen} />}
      </ChromeDialogContent>
    </Dialog>
  );
}

interface SharePanelProps {
  readonly idHex: Hex64;
  readonly onDone: () => void;
}

function SharePanel({ idHex, onDone }: SharePanelProps) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const { community, folded, isEligible, isLoading } = useShareEligibility(idHex);
  const links = useOwnInviteLinks(community);
  const { isLoading: isReadingLinks } = useCreatorInviteList();
  const { findLink } = usePresentInviteLinks(community);
  const { mutateAsync: createLink } = useCommunityChange(community, createInviteLink);
  const found = useDiscoverListings(folded, { ownLinkSigners: links.flatMap((link) => linkSignerOf(link) ?? []) });
  const listCommunity = useListCommunity();
  const { unlist } = useDiscoverUnlist();
  const [ask, question] = useQuestion();
  const [isWorking, setWorking] = useState(false);
  const [error, setError] = useState<string>();

  if (isLoading) {
    return (
      <p role="status" className="flex items-center gap-2 text-sm text-muted-foreground">
        <Spinner className="size-4" />
        {formatMessage(MESSAGES.checkingPermissions)}
      </p>
    );
  }
  if (!community || !isEligible) return <Notice>{formatMessage(MESSAGES.notEligible)}</Notice>;

  const name = folded?.metadata?.name?.trim() || community.name || formatMessage(MESSAGES.thisCommunity);
  const own = found.listings.filter(({ source }) => source.pubkey === user?.pubkey);
  const isListed = own.length > 0;
  // The account's own links may have expired or lead to old keys.
  const becomesPublic = folded?.liveInviteLinks.size === 0;
  const run = async (failed: string, action: () => Promise<void>) => {
    setError(undefined);
    setWorking(true);
    try {
      await action();
      onDone();
    } catch (failure) {
      setError(reasonOr(failure, failed));
    } finally {
      setWorking(false);
    }
  };
  const share = (url?: string) =>
    run(formatMessage(ACTIONS.shareFailed), async () => {
      // A new link, because the account's other links may have been created for certain people.
      await listCommunity(url ?? (await createLink({})));
      toast({
        title: formatMessage(ACTIONS.shared),
        description: formatMessage(ACTIONS.sharedDescription, { name }),
      });
    });
  const askAndShare = async () => {
    const wantsIt = await ask({
      icon: <Compass />,
      ...(becomesPublic && { tone: 'warning' }),
      title: formatMessage(becomesPublic ? ACTIONS.confirmPublicTitle : ACTIONS.confirmTitle),
      description: formatMessage(ACTIONS.confirmDescription),
      confirmLabel: formatMessage(becomesPublic ? ACTIONS.confirmPublic : ACTIONS.confirmShare),
    });
    if (wantsIt) await share();
  };
  const update = async () => {
    const listed = await findLink(own.map(({ linkSigner }) => linkSigner));
    await (listed ? share(listed) : askAndShare());
  };
  const unpublish = () =>
    run(formatMessage(ACTIONS.unpublishFailed), async () => {
      await unlist(own);
      toast({
        title: formatMessage(ACTIONS.unpublished),
        description: formatMessage(ACTIONS.unpublishedDescription, { name }),
      });
    });
  return (
    <>
      <div className="flex items-center gap-3">
        <CommunityIcon communityId={idHex} icon={folded?.metadata?.icon} name={name} className="size-12" />
        <p className="min-w-0">
          <strong className="block truncate">{name}</strong>
          <span className="text-sm text-muted-foreground">
            {formatMessage(isListed ? MESSAGES.isListed : MESSAGES.willBeListed)}
          </span>
        </p>
      </div>
      <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.stayCurrent)}</p>
      {!isListed && becomesPublic && (
        <div className="hatch flex gap-2 rounded-sm px-3 py-2 text-sm">
          <TriangleAlert aria-hidden className="size-4 flex-none text-destructive" />
          <p>
            <strong className="block text-destructive">{formatMessage(MESSAGES.publicWarningTitle)}</strong>
            {formatMessage(MESSAGES.publicWarning)}
          </p>
        </div>
      )}
      {!isListed && <Notice>{formatMessage(MESSAGES.secretNotice)}</Notice>}
      {error && <ErrorLine>{error}</ErrorLine>}
      <div className="grid gap-2">
        <Button
          variant={isListed ? 'secondary' : 'primary'}
          busy={isWorking}
          disabled={isReadingLinks || found.isLoading}
          onClick={() => void (isListed ? update() : askAndShare())}
        >
          {formatMessage(isWorking ? ACTIONS.working : isListed ? ACTIONS.update : ACTIONS.sharePublicly)}
        </Button>
        {isListed && (
          <Button variant="ghost" className="text-destructive" disabled={isWorking} onClick={() => void unpublish()}>
            {formatMessage(ACTIONS.unpublish)}
          </Button>
        )}
      </div>
      {question}
    </>
  );
}

const Notice = ({ children }: { readonly children: ReactNode }) => (
  <p className="rounded-sm bg-wash px-3 py-2 text-sm text-muted-foreground">{children}</p>
);
