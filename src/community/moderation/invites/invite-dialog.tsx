import { ChevronDown, Compass, Copy, Link, Share2 } from 'lucide-react';
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { canShare } from '#src/media/device/can-share.ts';
import { shareLink } from '#src/media/device/share.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { ChromeDialogContent, Dialog, DialogDescription } from '#src/shell/ui/overlays/dialog.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { SettingsInfo } from '#src/shell/ui/settings/settings-info.tsx';
import { SwitchRow } from '#src/shell/ui/settings/switch-row.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { createInviteLink } from '#src/community/admin/invites/create-invite-link.ts';
import { sendDirectInvite } from '#src/community/admin/invites/send-direct-invite.ts';
import { usePresentInviteLinks } from '#src/community/admin/invites/use-invite-links.ts';
import { useListCommunity } from '#src/community/admin/listings/use-list-community.ts';
import { ProfileSearchSelect } from '#src/community/admin/people/profile-search-select.tsx';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { mayListCommunity } from '../listings/use-share-eligibility.ts';
import { LinkField, useLinkCopies } from './link-field.tsx';
import { useRevokeLink } from './use-revoke-link.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'inviteDialog.title', defaultMessage: 'Invite people' },
  heading: { id: 'inviteDialog.heading', defaultMessage: 'invite people' },
  bringInto: { id: 'inviteDialog.bringInto', defaultMessage: 'Bring people into <name>{community}</name>.' },
  bringIntoGeneric: { id: 'inviteDialog.bringIntoGeneric', defaultMessage: 'Bring people into your community.' },
  inviteDirectly: { id: 'inviteDialog.inviteDirectly', defaultMessage: 'Invite someone directly' },
  sentInline: { id: 'inviteDialog.sentInline', defaultMessage: 'Invite sent. Search again to invite more.' },
  inviteSent: { id: 'inviteDialog.inviteSent', defaultMessage: 'Invite sent' },
  theyWillBeAsked: { id: 'inviteDialog.theyWillBeAsked', defaultMessage: 'They will be asked to accept.' },
  willBeAsked: { id: 'inviteDialog.willBeAsked', defaultMessage: '{name} will be asked to accept.' },
  sendFailed: { id: 'inviteDialog.sendFailed', defaultMessage: "Couldn't send the invite." },
  inviteFailed: { id: 'inviteDialog.inviteFailed', defaultMessage: "Couldn't invite them" },
  inviteFailedNamed: { id: 'inviteDialog.inviteFailedNamed', defaultMessage: "Couldn't invite {name}" },
});
const LINKS = messageDescriptorMap({
  orShareLink: { id: 'inviteDialog.orShareLink', defaultMessage: 'Or share a link' },
  aboutLinks: { id: 'inviteDialog.aboutLinks', defaultMessage: 'About invite links' },
  aboutLinksBody: {
    id: 'inviteDialog.aboutLinksBody',
    defaultMessage:
      'Anyone with the link can join. You can revoke it at any time: then nobody else gets in by it, and whoever has joined stays.',
  },
  notYours: {
    id: 'inviteDialog.linksNotYours',
    defaultMessage: 'Invite links are made by the staff here. If you need one, ask them.',
  },
  invite: { id: 'inviteDialog.invite', defaultMessage: 'Invite' },
  linkOptions: { id: 'inviteDialog.linkOptions', defaultMessage: 'Link options' },
  expiry: { id: 'inviteDialog.expiry', defaultMessage: 'Link expiry' },
  neverExpires: { id: 'inviteDialog.neverExpires', defaultMessage: 'Never expires' },
  expiresIn: {
    id: 'inviteDialog.expiresIn',
    defaultMessage: '{days, plural, one {Expires in # day} other {Expires in # days}}',
  },
  optionsSummaryExpiry: {
    id: 'inviteDialog.optionsSummaryExpiry',
    defaultMessage: '{days, plural, one {expires in # day} other {expires in # days}}',
  },
  optionsSummaryBoth: {
    id: 'inviteDialog.optionsSummaryBoth',
    defaultMessage: '{days, plural, one {expires in # day} other {expires in # days}}, "{label}"',
  },
  labelPlaceholder: { id: 'inviteDialog.labelPlaceholder', defaultMessage: 'Label (optional)' },
  labelAria: { id: 'inviteDialog.labelAria', defaultMessage: 'Invite label' },
  createWithOptions: {
    id: 'inviteDialog.createWithOptions',
    defaultMessage: 'Create a new link with these options',
  },
  shareToDiscover: { id: 'inviteDialog.shareToDiscover', defaultMessage: 'Share to Discover' },
  shareToDiscoverHint: {
    id: 'inviteDialog.shareToDiscoverHint',
    defaultMessage:
      "List the community publicly on the Discover page so anyone can find and join it. The link's secret becomes public.",
  },
  confirmDiscover: {
    id: 'inviteDialog.confirmDiscover',
    defaultMessage:
      'Sharing to Discover posts this invite link, secret included, as a public note from your account. Anyone can find it and join. Only do this for a community you want strangers to join.',
  },
  notListed: { id: 'inviteDialog.notListed', defaultMessage: "The link works, but it couldn't be shared to Discover" },
  confirmPublic: {
    id: 'inviteDialog.confirmPublic',
    defaultMessage:
      'Creating an invite link makes this community public: anyone with the link can join. Revoking every link makes it private again.',
  },
  shareTitle: { id: 'inviteDialog.shareTitle', defaultMessage: 'Join {name}' },
  shareTitleGeneric: { id: 'inviteDialog.shareTitleGeneric', defaultMessage: 'Join my community' },
  shareDialogTitle: { id: 'inviteDialog.shareDialogTitle', defaultMessage: 'Share invite link' },
  copied: { id: 'inviteDialog.linkCopied', defaultMessage: 'Invite link copied' },
  copiedDescription: {
    id: 'inviteDialog.linkCopiedDescription',
    defaultMessage: "It's on your clipboard, ready to paste.",
  },
  createFailed: { id: 'inviteDialog.createFailed', defaultMessage: "Couldn't create the link." },
  liveLinks: { id: 'inviteDialog.liveLinks', defaultMessage: 'Your live links' },
  revoke: { id: 'inviteDialog.revoke', defaultMessage: 'Revoke' },
  revokeFailed: { id: 'inviteDialog.revokeFailed', defaultMessage: "Couldn't revoke the link." },
});

const EXPIRY_DAYS = [0, 1, 7, 30];
const DAY_MS = 86_400_000;

/** Creates invites for one person, and links for anyone, if the user may create them. */
export function InviteDialog({ onClose }: { readonly onClose: () => void }) {
  const { formatMessage } = useAppIntl();
  const { can, control, name } = useCommunityPage();
  const [error, setError] = useState<string>();
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title)}>
        <div className="dialog-header">
          <img src="/logo.svg" alt="" className="mb-2.5 size-14" />
          <h2 className="chrome-title">{formatMessage(MESSAGES.heading)}</h2>
          <DialogDescription>
            {name ? (
              <AppMessage
                {...MESSAGES.bringInto}
                values={{ community: name, name: (parts) => <strong key="name">{parts}</strong> }}
              />
            ) : (
              formatMessage(MESSAGES.bringIntoGeneric)
            )}
          </DialogDescription>
        </div>
        <DirectInvite onError={setError} />
        {can.createInvite ? (
          <InviteLinks onError={setError} />
        ) : (
          control && <p className="text-sm text-muted-foreground">{formatMessage(LINKS.notYours)}</p>
        )}
        {error && <ErrorLine>{error}</ErrorLine>}
      </ChromeDialogContent>
    </Dialog>
  );
}

interface PartProps {
  readonly onError: (text: string | undefined) => void;
}

function DirectInvite({ onError }: PartProps) {
  const { formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const { mutateAsync: send } = useCommunityChange(community, sendDirectInvite);
  const [inviting, setInviting] = useState<Pubkey>();
  const [hasInvited, setInvited] = useState(false);
  const isOpen = useRef(true);
  useEffect(() => {
    isOpen.current = true;
    return () => void (isOpen.current = false);
  }, []);
  const invite = async (recipientPubkey: Pubkey, name: string | undefined) => {
    onError(undefined);
    setInviting(recipientPubkey);
    try {
      await send({ recipientPubkey });
      if (!isOpen.current) return;
      setInvited(true);
      toast({
        title: formatMessage(MESSAGES.inviteSent),
        description: name ? formatMessage(MESSAGES.willBeAsked, { name }) : formatMessage(MESSAGES.theyWillBeAsked),
      });
    } catch (error) {
      const text = reasonOr(error, formatMessage(MESSAGES.sendFailed));
      if (isOpen.current) onError(text);
      else {
        const title = name ? formatMessage(MESSAGES.inviteFailedNamed, { name }) : formatMessage(MESSAGES.inviteFailed);
        toast({ title, description: text, variant: 'destructive' });
      }
    } finally {
      setInviting(undefined);
    }
  };
  return (
    <section aria-label={formatMessage(MESSAGES.inviteDirectly)} className="grid grid-cols-1 gap-2">
      <h3 className="font-semibold">{formatMessage(MESSAGES.inviteDirectly)}</h3>
      <ProfileSearchSelect busyPubkey={inviting} onSelect={(pubkey, name) => void invite(pubkey, name)} />
      {hasInvited && !inviting && (
        <p role="status" className="text-sm text-muted-foreground">
          {formatMessage(MESSAGES.sentInline)}
        </p>
      )}
    </section>
  );
}

function InviteLinks({ onError }: PartProps) {
  const { formatMessage } = useAppIntl();
  const { community, control, me, name } = useCommunityPage();
  const { findLink, liveLinks } = usePresentInviteLinks(community);
  const { mutateAsync: create } = useCommunityChange(community, createInviteLink);
  const { question: revokeQuestion, revoke, revoking } = useRevokeLink();
  const copies = useLinkCopies();
  const [ask, question] = useQuestion();
  const [isBusy, setBusy] = useState(false);
  const [days, setDays] = useState(0);
  const [labelText, setLabel] = useState('');
  const [isListed, setListed] = useState(false);
  const listCommunity = useListCommunity();
  const label = labelText.trim();
  const isPublic = (control?.liveInviteLinks.size ?? 0) > 0;

  /** Resolves to `undefined` if the user cancels. */
  const createLink = async (): Promise<string | undefined> => {
    const wantsIt =
      isPublic ||
      (await ask({
        icon: <Link />,
        title: `${formatMessage(LINKS.invite)}?`,
        description: formatMessage(LINKS.confirmPublic),
        confirmLabel: formatMessage(LINKS.invite),
      }));
    if (!wantsIt) return undefined;
    const wantsListing =
      !isListed ||
      (await ask({
        icon: <Compass />,
        title: `${formatMessage(LINKS.shareToDiscover)}?`,
        description: formatMessage(LINKS.confirmDiscover),
        confirmLabel: formatMessage(LINKS.shareToDiscover),
      }));
    if (!wantsListing) return undefined;
    const url = await create({
      ...(days > 0 && { expiresAtMs: nowMs() + days * DAY_MS }),
      ...(label && { label }),
    });
    if (isListed) listCommunity(url).catch((error: unknown) => toastFailure(formatMessage(LINKS.notListed), error));
    return url;
  };
  const share = async (url: string) => {
    const title = name ? formatMessage(LINKS.shareTitle, { name }) : formatMessage(LINKS.shareTitleGeneric);
    const dialogTitle = formatMessage(LINKS.shareDialogTitle);
    if (canShare() && (await shareLink({ title, text: title, url, dialogTitle }))) return;
    if (await copies.copy(url)) {
      toast({ title: formatMessage(LINKS.copied), description: formatMessage(LINKS.copiedDescription) });
    }
  };
  const invite = async (isNew: boolean) => {
    onError(undefined);
    setBusy(true);
    try {
      const url = (isNew ? undefined : await findLink()) ?? (await createLink());
      if (url) await share(url);
    } catch (error) {
      onError(reasonOr(error, formatMessage(LINKS.createFailed)));
    } finally {
      setBusy(false);
    }
  };
  const end = (url: string) => {
    onError(undefined);
    revoke(url).catch((error: unknown) => onError(reasonOr(error, formatMessage(LINKS.revokeFailed))));
  };
  const ShareIcon = canShare() ? Share2 : Copy;
  return (
    <section aria-label={formatMessage(LINKS.orShareLink)} className="grid grid-cols-1 gap-2">
      <div className="flex items-center gap-1">
        <h3 className="font-semibold">{formatMessage(LINKS.orShareLink)}</h3>
        <SettingsInfo label={formatMessage(LINKS.aboutLinks)}>{formatMessage(LINKS.aboutLinksBody)}</SettingsInfo>
      </div>
      <Button
        variant="primary"
        busy={isBusy}
        disabled={!community}
        icon={<ShareIcon className="size-4" />}
        onClick={() => void invite(false)}
      >
        {formatMessage(LINKS.invite)}
      </Button>
      <LinkOptions
        {...{ days, isListed, labelText, setDays, setLabel, setListed }}
        mayList={mayListCommunity(control, me)}
      >
        <Button busy={isBusy} disabled={!community} onClick={() => void invite(true)}>
          {formatMessage(LINKS.createWithOptions)}
        </Button>
      </LinkOptions>
      {liveLinks.length > 0 && (
        <>
          <h3 className="mt-2 font-semibold">{formatMessage(LINKS.liveLinks)}</h3>
          <ul className="grid grid-cols-1 gap-2">
            {liveLinks.map(({ token, url }) => (
              <li key={token} className="flex flex-wrap items-center justify-end gap-1">
                <LinkField url={url} copies={copies} />
                <Button variant="ghost" size="small" busy={revoking === url} onClick={() => end(url)}>
                  {formatMessage(LINKS.revoke)}
                </Button>
              </li>
            ))}
          </ul>
        </>
      )}
      {question}
      {revokeQuestion}
    </section>
  );
}

interface LinkOptionsProps {
  readonly days: number;
  readonly setDays: (days: number) => void;
  readonly labelText: string;
  readonly setLabel: (text: string) => void;
  readonly mayList: boolean;
  readonly isListed: boolean;
  readonly setListed: (isListed: boolean) => void;
  readonly children: ReactNode;
}

/** The options only apply to new links. */
function LinkOptions({ children, days, labelText, mayList, setDays, setLabel, ...listing }: LinkOptionsProps) {
  const { formatMessage } = useAppIntl();
  const [isOpen, setOpen] = useState(false);
  const label = labelText.trim();
  const expiry = days > 0 ? formatMessage(LINKS.optionsSummaryExpiry, { days }) : '';
  const summary =
    label && expiry ? formatMessage(LINKS.optionsSummaryBoth, { days, label }) : expiry || (label && `"${label}"`);
  return (
    <div className="grid grid-cols-1 gap-2">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex items-center gap-1 py-1 text-start text-sm text-muted-foreground hover:text-foreground"
      >
        <ChevronDown aria-hidden className={cn('size-4 transition-transform', !isOpen && '-rotate-90')} />
        {formatMessage(LINKS.linkOptions)}
        {!isOpen && summary && ` · ${summary}`}
      </button>
      {isOpen && (
        <>
          <Select value={String(days)} onValueChange={(value) => setDays(Number(value))}>
            <SelectTrigger aria-label={formatMessage(LINKS.expiry)}>
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {EXPIRY_DAYS.map((each) => (
                <SelectItem key={each} value={String(each)}>
                  {each === 0 ? formatMessage(LINKS.neverExpires) : formatMessage(LINKS.expiresIn, { days: each })}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
          <Input
            value={labelText}
            aria-label={formatMessage(LINKS.labelAria)}
            placeholder={formatMessage(LINKS.labelPlaceholder)}
            onChange={(event) => setLabel(event.currentTarget.value)}
          />
          {mayList && (
            <SwitchRow
              className="px-0"
              label={formatMessage(LINKS.shareToDiscover)}
              description={formatMessage(LINKS.shareToDiscoverHint)}
              checked={listing.isListed}
              onCheckedChange={listing.setListed}
            />
          )}
          {children}
        </>
      )}
    </div>
  );
}
