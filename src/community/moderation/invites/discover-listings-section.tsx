import { useState } from 'react';
import { groupBy } from '#src/core/group-by.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { linkSignerOf } from '#src/community/admin/invites/revoke-invite-links.ts';
import type { DiscoverListing } from '#src/community/admin/listings/listing-events.ts';
import type { CommunityListings } from '#src/community/admin/listings/use-discover-listings.ts';
import { useDiscoverUnlist } from '#src/community/admin/listings/use-discover-unlist.ts';
import type { InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useRevokeLink } from './use-revoke-link.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'invitesView.discoverListings', defaultMessage: 'Discover listings' },
  checking: { id: 'invitesView.checkingDiscover', defaultMessage: 'Checking Discover…' },
  notListed: { id: 'invitesView.notListed', defaultMessage: "This community isn't listed on Discover." },
  description: {
    id: 'invitesView.listingsDescription',
    defaultMessage: "Public posts of this community's invite links. Anyone browsing Discover can use them to join.",
  },
  posted: { id: 'invitesView.posted', defaultMessage: 'Posted {date}' },
  postedLinkBy: { id: 'invitesView.postedLinkBy', defaultMessage: 'Posted {date} · link by {creator}' },
  revokeLink: { id: 'invitesView.revokeLink', defaultMessage: 'Revoke link' },
  revokeListing: {
    id: 'invitesView.revokeListingTitle',
    defaultMessage: 'The listing carries your link: revoking it takes the listing down.',
  },
  revokeFailed: { id: 'invitesView.revokeFailed', defaultMessage: "Couldn't revoke the link" },
  unlisted: { id: 'invitesView.unlisted', defaultMessage: 'Removed from Discover' },
  unlistFailed: { id: 'invitesView.unlistFailed', defaultMessage: "Couldn't remove the listing" },
});

export interface DiscoverListingsSectionProps extends CommunityListings {
  /** The account's own links. */
  readonly links: readonly InviteLinkEntry[];
}

/** The community's public listings. Members can remove their own. */
export function DiscoverListingsSection({ creatorOf, isLoading, links, listings }: DiscoverListingsSectionProps) {
  const { formatMessage } = useAppIntl();
  const { me } = useCommunityPage();
  const { unlist } = useDiscoverUnlist();
  const { question, revoke, revoking } = useRevokeLink();
  const [removing, setRemoving] = useState<string>();
  // Listing a link again doesn't delete the older listing.
  const groups = groupBy(listings, ({ linkSigner, source }) => `${source.pubkey}:${linkSigner}`);
  const remove = async (key: string, copies: readonly DiscoverListing[]) => {
    setRemoving(key);
    try {
      await unlist(copies);
      toast({ title: formatMessage(MESSAGES.unlisted) });
    } catch (error) {
      toastFailure(formatMessage(MESSAGES.unlistFailed), error);
    } finally {
      setRemoving(undefined);
    }
  };
  const end = (url: string) =>
    void revoke(url).catch((error: unknown) => toastFailure(formatMessage(MESSAGES.revokeFailed), error));
  const actionFor = (key: string, copies: readonly DiscoverListing[], newest: DiscoverListing) => {
    if (newest.source.pubkey === me) {
      return (
        <Button variant="ghost" size="small" busy={removing === key} onClick={() => void remove(key, copies)}>
          {formatMessage(COMMON_MESSAGES.remove)}
        </Button>
      );
    }
    const newestLink = links.find((link) => linkSignerOf(link) === newest.linkSigner);
    return (
      newestLink && (
        <Button
          variant="ghost"
          size="small"
          busy={revoking === newestLink.url}
          data-tip={formatMessage(MESSAGES.revokeListing)}
          onClick={() => end(newestLink.url)}
        >
          {formatMessage(MESSAGES.revokeLink)}
        </Button>
      )
    );
  };
  return (
    <section aria-label={formatMessage(MESSAGES.title)} className="grid grid-cols-1 gap-3">
      <h2 className="font-semibold">{formatMessage(MESSAGES.title)}</h2>
      {isLoading ? (
        <p role="status" className="flex items-center gap-2 text-sm text-muted-foreground">
          <Spinner className="size-4" />
          {formatMessage(MESSAGES.checking)}
        </p>
      ) : (
        <p className="text-sm text-muted-foreground">
          {formatMessage(groups.size === 0 ? MESSAGES.notListed : MESSAGES.description)}
        </p>
      )}
      <ul className="grid grid-cols-1 gap-2 empty:hidden">
        {[...groups].map(([key, copies]) => {
          const newest = copies[0]!;
          return (
            <li key={key} className="flex flex-wrap items-center gap-2">
              <DiscoverListingItem listing={newest} linkCreator={creatorOf.get(newest.linkSigner)} />
              {actionFor(key, copies, newest)}
            </li>
          );
        })}
      </ul>
      {question}
    </section>
  );
}

interface DiscoverListingItemProps {
  readonly listing: DiscoverListing;
  readonly linkCreator: Pubkey | undefined;
}

function DiscoverListingItem({ linkCreator, listing: { source } }: DiscoverListingItemProps) {
  const { formatMessage, locale } = useAppIntl();
  const date = new Date(source.created_at * 1000).toLocaleDateString(locale);
  return (
    <>
      <PersonAvatar pubkey={source.pubkey} className="size-7" />
      <div className="min-w-0 grow">
        <UserName pubkey={source.pubkey} />
        <p className="text-xs text-muted-foreground">
          {linkCreator && linkCreator !== source.pubkey
            ? formatMessage(MESSAGES.postedLinkBy, { date, creator: <UserName key="creator" pubkey={linkCreator} /> })
            : formatMessage(MESSAGES.posted, { date })}
        </p>
      </div>
    </>
  );
}
