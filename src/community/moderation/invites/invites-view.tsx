import { Braces, Link2Off } from 'lucide-react';
import { useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { passFocusOn } from '#src/shell/ui/focus/pass-focus-on.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import { JsonBlock } from '#src/chat/timeline/message/menu/event-json-dialog.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { openDoor } from '#src/community/admin/invites/open-door.ts';
import { linkSignerOf, revokeOwnInviteLinks } from '#src/community/admin/invites/revoke-invite-links.ts';
import {
  closesCommunity,
  useCreatorInviteList,
  useInviteEpochs,
  useOwnInviteLinks,
} from '#src/community/admin/invites/use-invite-links.ts';
import { useDiscoverListings } from '#src/community/admin/listings/use-discover-listings.ts';
import { useDiscoverUnlist } from '#src/community/admin/listings/use-discover-unlist.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import type { InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { DOOR_CLOSES } from './door-closes.ts';
import { DiscoverListingsSection } from './discover-listings-section.tsx';
import { LinkField, useLinkCopies } from './link-field.tsx';
import { useRevokeLink } from './use-revoke-link.tsx';

const MESSAGES = messageDescriptorMap({
  publicTitle: { id: 'invitesView.publicTitle', defaultMessage: 'This community is public' },
  publicDescription: {
    id: 'invitesView.publicDescription',
    defaultMessage:
      'One or more live invite links let anyone with the link join. Revoke every live link to make it private again.',
  },
  listedOnDiscover: {
    id: 'invitesView.listedOnDiscover',
    defaultMessage: 'Listed on Discover, so anyone browsing can find and join it.',
  },
  privateTitle: { id: 'invitesView.privateTitle', defaultMessage: 'This community is private' },
  privateDescription: {
    id: 'invitesView.privateDescription',
    defaultMessage: 'There are no live public invite links. People join only by direct invite.',
  },
  yourLiveLinks: { id: 'invitesView.yourLiveLinks', defaultMessage: 'Your live links' },
  noLinks: {
    id: 'invitesView.noLinks',
    defaultMessage: "You haven't created any invite links for this community.",
  },
  orphans: {
    id: 'invitesView.orphans',
    defaultMessage:
      '{count, plural, one {You made # more invite link, which this device doesn\'t know. It can\'t be revoked by itself; "Revoke all" takes it off the list.} other {You made # more invite links, which this device doesn\'t know. They can\'t be revoked one by one; "Revoke all" takes them off the list.}}',
  },
  allLinks: { id: 'invitesView.allLinks', defaultMessage: 'All invite links in this community' },
  allLinksDescription: {
    id: 'invitesView.allLinksDescription',
    defaultMessage:
      "Every member who has live invite links, and how many. Only a link's creator can see its URL. This list shows who invited and how many links they hold.",
  },
  noLiveLinks: { id: 'invitesView.noLiveLinks', defaultMessage: 'No live invite links.' },
  owner: { id: 'invitesView.owner', defaultMessage: 'Owner' },
  you: { id: 'invitesView.you', defaultMessage: 'You' },
  liveLinkCount: {
    id: 'invitesView.liveLinkCount',
    defaultMessage: '{count, plural, one {# live link} other {# live links}}',
  },
});
const LINK = messageDescriptorMap({
  viewDetails: { id: 'invitesView.viewLinkDetails', defaultMessage: 'View link details' },
  revoke: { id: 'invitesView.revoke', defaultMessage: 'Revoke' },
  revokeFailed: { id: 'invitesView.revokeFailed', defaultMessage: "Couldn't revoke the link" },
  epoch: { id: 'invitesView.epoch', defaultMessage: 'Keys no. {epoch}' },
  epochTitle: {
    id: 'invitesView.epochTitle',
    defaultMessage: "Which of the community's keys the link hands out. The number grows each time the keys change.",
  },
  label: { id: 'invitesView.label', defaultMessage: 'Label: {label}' },
  created: { id: 'invitesView.created', defaultMessage: 'Created {date}' },
  expired: { id: 'invitesView.expired', defaultMessage: 'Expired {date}' },
  expires: { id: 'invitesView.expires', defaultMessage: 'Expires {date}' },
  neverExpires: { id: 'invitesView.neverExpires', defaultMessage: 'Never expires' },
  behindEpoch: {
    id: 'invitesView.behindEpoch',
    defaultMessage:
      "The community's keys have changed since this link was made, so whoever joins by it can't read new messages. If this still stands here in a minute, revoke the link and create a new one.",
  },
  detailsTitle: { id: 'invitesView.details.title', defaultMessage: 'Invite link details' },
  detailsHeader: { id: 'invitesView.details.header', defaultMessage: 'invite link details' },
  detailsDescription: {
    id: 'invitesView.details.description',
    defaultMessage: 'The stored record for this link. Secrets are redacted.',
  },
});
const ALL = messageDescriptorMap({
  button: { id: 'invitesView.revokeAllButton', defaultMessage: 'Revoke all my invite links ({count})' },
  revoking: { id: 'invitesView.revoking', defaultMessage: 'Revoking…' },
  title: {
    id: 'invitesView.revokeAllDialog.title',
    defaultMessage: '{count, plural, one {Revoke your invite link?} other {Revoke all # of your invite links?}}',
  },
  description: {
    id: 'invitesView.revokeAllDialog.description',
    defaultMessage: 'Links that this device knows stop working immediately.',
  },
  orphans: {
    id: 'invitesView.revokeAllDialog.orphans',
    defaultMessage:
      "{count, plural, one {This device doesn't know # of them, so it is only taken off the list: whoever has the link may still join until the community's keys change.} other {This device doesn't know # of them, so they are only taken off the list: whoever has the links may still join until the community's keys change.}}",
  },
  privatizes: {
    id: 'invitesView.revokeAllDialog.privatizes',
    defaultMessage:
      "These are the last live invite links, so this makes the community private: new members can then only be added by direct invite, and banning a member changes the community's keys.",
  },
  confirm: { id: 'invitesView.revokeAllDialog.confirm', defaultMessage: 'Revoke all' },
  revoked: { id: 'invitesView.revokeAll.revoked', defaultMessage: '{count} revoked' },
  delisted: { id: 'invitesView.revokeAll.delisted', defaultMessage: '{count} taken off the list' },
  failed: {
    id: 'invitesView.revokeAll.failed',
    defaultMessage:
      '{count, plural, one {# failed. Try revoking it individually} other {# failed. Try revoking them individually}}',
  },
  someFailed: {
    id: 'invitesView.revokeAll.someFailedTitle',
    defaultMessage: "Some invite links couldn't be revoked",
  },
  done: { id: 'invitesView.revokeAll.doneTitle', defaultMessage: 'Invite links revoked' },
  summary: { id: 'invitesView.revokeAll.summary', defaultMessage: '{parts}.' },
  error: { id: 'invitesView.revokeAll.error', defaultMessage: "Couldn't revoke your links" },
});

/** All invite links by creator. Visible to every member; each can revoke their own. */
export function InvitesView() {
  const { formatMessage } = useAppIntl();
  const { community, control, me, owner } = useCommunityPage();
  const links = useOwnInviteLinks(community);
  const { isLoading } = useCreatorInviteList();
  const signers = new Set(links.map(linkSignerOf));
  const found = useDiscoverListings(control, {
    ownLinkSigners: [...signers].flatMap((signer) => signer ?? []),
    withStrangers: true,
  });
  const registered = (me && control?.registriesByCreator.get(me)) || [];
  // Until the account's list has loaded, all its links would count as orphaned.
  const orphans = isLoading ? 0 : registered.filter((key) => !signers.has(key)).length;
  const isPublic = (control?.liveInviteLinks.size ?? 0) > 0;
  const creators = [...(control?.registriesByCreator ?? [])]
    .filter(([, keys]) => keys.length > 0)
    .toSorted(([, a], [, b]) => b.length - a.length);
  return (
    <div className="grid grid-cols-1 gap-6">
      <section className="rounded-sm bg-wash px-4 py-3">
        <h2 className="font-semibold">{formatMessage(isPublic ? MESSAGES.publicTitle : MESSAGES.privateTitle)}</h2>
        <p className="text-sm text-muted-foreground">
          {formatMessage(isPublic ? MESSAGES.publicDescription : MESSAGES.privateDescription)}
        </p>
        {isPublic && found.listings.length > 0 && (
          <p className="mt-1 text-sm">{formatMessage(MESSAGES.listedOnDiscover)}</p>
        )}
      </section>
      <DiscoverListingsSection {...found} links={links} />
      <section className="grid grid-cols-1 gap-3">
        <h2 className="font-semibold">{formatMessage(MESSAGES.yourLiveLinks)}</h2>
        {isLoading && <Spinner className="size-5" />}
        {!isLoading && links.length === 0 && orphans === 0 && (
          <p className="text-muted-foreground">{formatMessage(MESSAGES.noLinks)}</p>
        )}
        <OwnLinks links={links} />
        {orphans > 0 && <p className="text-sm text-warning">{formatMessage(MESSAGES.orphans, { count: orphans })}</p>}
        {links.length + orphans > 0 && (
          <RevokeAll
            count={links.length + orphans}
            orphans={orphans}
            isClosing={control !== undefined && closesCommunity(control, registered)}
            closesDoor={registered.some((key) => key === openDoor())}
          />
        )}
      </section>
      <section className="grid grid-cols-1 gap-3">
        <h2 className="font-semibold">{formatMessage(MESSAGES.allLinks)}</h2>
        <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.allLinksDescription)}</p>
        {creators.length === 0 && <p className="text-muted-foreground">{formatMessage(MESSAGES.noLiveLinks)}</p>}
        <ul className="grid grid-cols-1 gap-2 empty:hidden">
          {creators.map(([creator, keys]) => (
            <InviteCreatorRow
              key={creator}
              creator={creator}
              count={keys.length}
              isOwner={creator === owner}
              isMine={keys.some((key) => signers.has(key))}
            />
          ))}
        </ul>
      </section>
    </div>
  );
}

function OwnLinks({ links }: { readonly links: readonly InviteLinkEntry[] }) {
  const { formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const { data: epochs } = useInviteEpochs(community);
  const { question, revoke, revoking } = useRevokeLink();
  const copies = useLinkCopies();
  const [viewed, setViewed] = useState<InviteLinkEntry>();
  const current = Number(community?.rootEpoch ?? 0n);
  const end = (url: string) =>
    void revoke(url).catch((error: unknown) => toastFailure(formatMessage(LINK.revokeFailed), error));
  return (
    <ul className="grid grid-cols-1 gap-4 empty:hidden">
      {links.map((entry) => {
        const served = epochs?.get(entry.token);
        return (
          <li key={entry.token} ref={passFocusOn} className="grid grid-cols-1 gap-1">
            <div className="flex flex-wrap items-center justify-end gap-1">
              <LinkField url={entry.url} copies={copies} />
              <IconButton label={formatMessage(LINK.viewDetails)} onClick={() => setViewed(entry)}>
                <Braces />
              </IconButton>
              <Button variant="ghost" size="small" busy={revoking === entry.url} onClick={() => end(entry.url)}>
                {formatMessage(LINK.revoke)}
              </Button>
            </div>
            <LinkFacts entry={entry} epoch={served ?? current} />
            {served !== undefined && served < current && (
              <p className="text-sm text-warning">{formatMessage(LINK.behindEpoch)}</p>
            )}
          </li>
        );
      })}
      {question}
      {viewed && (
        <InviteLinkDetailsDialog
          entry={viewed}
          servedEpoch={epochs?.get(viewed.token) ?? current}
          currentEpoch={current}
          onClose={() => setViewed(undefined)}
        />
      )}
    </ul>
  );
}

function LinkFacts({ entry, epoch }: { readonly entry: InviteLinkEntry; readonly epoch: number }) {
  const { formatMessage, locale } = useAppIntl();
  const { created_at: created, expires_at: end, label } = entry;
  const dateOf = (seconds: number) => new Date(seconds * 1000).toLocaleDateString(locale);
  const isExpired = end !== undefined && end * 1000 < nowMs();
  return (
    <p className="flex flex-wrap gap-x-3 text-xs text-muted-foreground">
      <span data-tip={formatMessage(LINK.epochTitle)}>{formatMessage(LINK.epoch, { epoch })}</span>
      {label && <span>{formatMessage(LINK.label, { label })}</span>}
      <span>{formatMessage(LINK.created, { date: dateOf(created) })}</span>
      {end === undefined ? (
        <span>{formatMessage(LINK.neverExpires)}</span>
      ) : (
        <span className={isExpired ? 'text-destructive' : undefined}>
          {formatMessage(isExpired ? LINK.expired : LINK.expires, { date: dateOf(end) })}
        </span>
      )}
    </p>
  );
}

interface InviteLinkDetailsDialogProps {
  readonly entry: InviteLinkEntry;
  readonly servedEpoch: number;
  readonly currentEpoch: number;
  readonly onClose: () => void;
}

const REDACTED = '<redacted>';

function InviteLinkDetailsDialog({ currentEpoch, entry, onClose, servedEpoch }: InviteLinkDetailsDialogProps) {
  const { formatMessage } = useAppIntl();
  const { signer_sk: _secret, token: _token, ...fields } = entry;
  const shown = {
    ...fields,
    // The fragment contains the secret that decrypts the invite.
    url: fields.url.replace(/#.*$/s, `#${REDACTED}`),
    token: REDACTED,
    signer_sk: REDACTED,
    served_epoch: servedEpoch,
    current_epoch: currentEpoch,
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <ChromeDialogContent title={formatMessage(LINK.detailsTitle)}>
        <ChromeDialogHeader
          icon={<Braces />}
          title={formatMessage(LINK.detailsHeader)}
          description={formatMessage(LINK.detailsDescription)}
        />
        <JsonBlock json={JSON.stringify(shown, null, 2)} />
      </ChromeDialogContent>
    </Dialog>
  );
}

interface RevokeAllProps {
  readonly count: number;
  /** Links that are only known from the community's registry. */
  readonly orphans: number;
  /** Whether no one else has a live link. */
  readonly isClosing: boolean;
  /** Whether one of them is the link that is open to everyone. */
  readonly closesDoor: boolean;
}

function RevokeAll({ closesDoor, count, isClosing, orphans }: RevokeAllProps) {
  const { formatList, formatMessage } = useAppIntl();
  const { community, control, me } = useCommunityPage();
  const registered = (me && control?.registriesByCreator.get(me)) || [];
  const { isPending, mutateAsync: revokeAll } = useCommunityChange(community, revokeOwnInviteLinks);
  const links = useOwnInviteLinks(community);
  const { unlistLinks } = useDiscoverUnlist();
  const [ask, question] = useQuestion();
  const run = async () => {
    const consequences = [
      formatMessage(ALL.description),
      ...(orphans > 0 ? [formatMessage(ALL.orphans, { count: orphans })] : []),
      ...(isClosing ? [formatMessage(ALL.privatizes)] : []),
      ...(closesDoor ? [formatMessage(DOOR_CLOSES)] : []),
    ];
    const wantsIt = await ask({
      tone: 'destructive',
      icon: <Link2Off />,
      title: formatMessage(ALL.title, { count }),
      description: consequences.join(' '),
      confirmLabel: formatMessage(ALL.confirm),
    });
    if (!wantsIt) return;
    try {
      const signers = [...registered, ...links.flatMap((link) => linkSignerOf(link) ?? [])];
      const { delisted, failed, revoked } = await revokeAll({});
      // If this fails, listings with dead links remain.
      unlistLinks(signers).catch(() => {});
      const parts = [
        ...(revoked > 0 ? [formatMessage(ALL.revoked, { count: revoked })] : []),
        ...(delisted > revoked ? [formatMessage(ALL.delisted, { count: delisted - revoked })] : []),
        ...(failed > 0 ? [formatMessage(ALL.failed, { count: failed })] : []),
      ];
      // No relay has accepted the update of the community's list.
      if (parts.length === 0) return void toastFailure(formatMessage(ALL.error), undefined);
      toast({
        title: formatMessage(failed > 0 ? ALL.someFailed : ALL.done),
        description: formatMessage(ALL.summary, { parts: formatList(parts) }),
        ...(failed > 0 && { variant: 'destructive' }),
      });
    } catch (error) {
      toastFailure(formatMessage(ALL.error), error);
    }
  };
  return (
    <>
      <Button className="justify-self-start" busy={isPending} onClick={() => void run()}>
        {isPending ? formatMessage(ALL.revoking) : formatMessage(ALL.button, { count })}
      </Button>
      {question}
    </>
  );
}

interface InviteCreatorRowProps {
  readonly creator: Pubkey;
  readonly count: number;
  readonly isOwner: boolean;
  readonly isMine: boolean;
}

function InviteCreatorRow({ count, creator, isMine, isOwner }: InviteCreatorRowProps) {
  const { formatMessage } = useAppIntl();
  return (
    <li className="flex flex-wrap items-center gap-2">
      <PersonAvatar pubkey={creator} className="size-7" />
      <UserName pubkey={creator} />
      {isOwner && <Pill>{formatMessage(MESSAGES.owner)}</Pill>}
      {isMine && <Pill>{formatMessage(MESSAGES.you)}</Pill>}
      <span className="ms-auto text-sm text-muted-foreground">{formatMessage(MESSAGES.liveLinkCount, { count })}</span>
    </li>
  );
}
