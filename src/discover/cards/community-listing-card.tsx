import { Check, Copy, EllipsisVertical, Hash, Trash2 } from 'lucide-react';
import { memo, useEffect, useEffectEvent, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { formatAgo } from '#src/core/age-format.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Link } from '#src/shell/routes/router.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { Button, buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { ProfilePreviewCard } from '#src/shell/ui/people/profile-preview-card.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { copyOrToast } from '#src/shell/ui/toasts/copy-or-toast.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useBriefly } from '#src/shell/ui/use-briefly.ts';
import { BoostedBy } from '#src/chat/render/cards/boosted-by.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { inviteUrlToPath, listingKey, type DiscoverListing } from '#src/community/admin/listings/listing-events.ts';
import { useDiscoverUnlist } from '#src/community/admin/listings/use-discover-unlist.ts';
import { CommunityTile } from '../join/community-tile.tsx';
import { CommunityListingCardSkeleton } from './card-skeletons.tsx';
import type { ShownCommunity } from './community-activity.ts';
import { ListingBanner } from './listing-banner.tsx';
import { communityOfBundle, useListedChannels } from './use-control-peek.ts';
import { useListedCommunity, type ListedCommunity } from './use-listed-community.ts';

const MESSAGES = messageDescriptorMap({
  channelCount: {
    id: 'communityListingCard.channelCount',
    defaultMessage: '{count, plural, one {# channel} other {# channels}}',
  },
  activeAgo: { id: 'communityListingCard.activeAgo', defaultMessage: 'Active {time}' },
  activityHint: {
    id: 'communityListingCard.activityHint',
    defaultMessage:
      'Newest activity on the streams this invite can see: channel messages, join requests and admin changes.',
  },
  attribution: {
    id: 'communityListingCard.attribution',
    defaultMessage: '{owned, select, true {owned by {name}} other {shared by {name}}}',
  },
  dissolved: { id: 'communityListingCard.dissolved', defaultMessage: 'Dissolved' },
  open: { id: 'communityListingCard.open', defaultMessage: 'Open' },
  openName: { id: 'communityListingCard.openName', defaultMessage: 'Open {name}' },
  join: { id: 'communityListingCard.join', defaultMessage: 'Join' },
  copyInviteLink: { id: 'communityListingCard.copyInviteLink', defaultMessage: 'Copy invite link' },
  options: { id: 'communityListingCard.listingOptions', defaultMessage: 'Listing options' },
  remove: { id: 'communityListingCard.removeFromDiscover', defaultMessage: 'Remove from Discover' },
  removedTitle: { id: 'communityListingCard.removedTitle', defaultMessage: 'Removed from Discover' },
  removedDescription: {
    id: 'communityListingCard.removedDescription',
    defaultMessage: '{name} is no longer listed by you.',
  },
  removeFailed: { id: 'communityListingCard.removeFailed', defaultMessage: "Couldn't remove the listing" },
});

const COPIED_MS = 1_500;

/** The community that a listing leads to. */
export interface ResolvedListing {
  readonly communityId: string;
  readonly owner: string;
}

/** Both use the `listingKey`. */
export interface ListingCardReports {
  /** Several links can lead to the same community. Null if this one doesn't work any more. */
  readonly onResolved: (key: string, community: ResolvedListing | null) => void;
  /** Null once the card is gone. */
  readonly onShown: (key: string, community: ShownCommunity | null) => void;
}

export interface CommunityListingCardProps extends ListingCardReports {
  readonly listing: DiscoverListing;
  /** The search text. */
  readonly filter: string;
  /** Whether the listing is included only because somebody has boosted it. */
  readonly needsBoost: boolean;
  /** When the community was last active. */
  readonly lastActiveSecs: number | undefined;
}

/** Describes a listed community and links to it. Renders nothing for an invalid listing. */
export const CommunityListingCard = memo(function CommunityListingCard({
  filter,
  needsBoost,
  ...props
}: CommunityListingCardProps) {
  const { listing, onResolved } = props;
  const { user } = useCurrentUser();
  const { status, community } = useListedCommunity(listing, { filter, needsBoost });
  const withdraw = useEffectEvent(() => onResolved(listingKey(listing), null));
  useEffect(() => {
    if (status === 'hidden') withdraw();
  }, [status]);
  if (status === 'loading') return <CommunityListingCardSkeleton />;
  const isOwn = user?.pubkey === listing.source.pubkey;
  // Users can still remove their own listing of a dissolved community.
  if (!community || status === 'hidden' || (status === 'dissolved' && !isOwn)) return null;
  return <KnownCommunityCard {...props} {...{ community, isOwn }} isDissolved={status === 'dissolved'} />;
});

interface KnownCommunityCardProps extends Pick<
  CommunityListingCardProps,
  'listing' | 'lastActiveSecs' | 'onResolved' | 'onShown'
> {
  readonly community: ListedCommunity;
  readonly isOwn: boolean;
  readonly isDissolved: boolean;
}

function KnownCommunityCard({
  community,
  isDissolved,
  isOwn,
  lastActiveSecs,
  listing,
  onResolved,
  onShown,
}: KnownCommunityCardProps) {
  'use no memo'; // Memoized times would stay in the previous language.
  const { formatMessage } = useAppIntl();
  const [card, setCard] = useState<HTMLElement | null>(null);
  const { bundle, description, icon, isJoined, name } = community;
  const channels = useListedChannels(listing.linkSigner, community, card);
  const { community_id: communityId, owner } = bundle;
  // Anyone can create a link that names somebody else as the owner.
  const isOwnerKnown = owner === listing.source.pubkey || isJoined || channels?.isVouched === true;
  const resolve = useEffectEvent(() => onResolved(listingKey(listing), { communityId, owner }));
  useEffect(() => {
    if (isOwnerKnown) resolve();
  }, [isOwnerKnown, communityId, owner]);
  useReportShown(listingKey(listing), bundle, isDissolved ? undefined : channels?.publicChannelIdHexes, onShown);
  const address = `/c/${encodeURIComponent(communityId)}`;
  const channelCount = channels?.channelCount ?? bundle.channels.length;
  const facts = [
    channelCount > 0 && <span key="channels">{formatMessage(MESSAGES.channelCount, { count: channelCount })}</span>,
    !!lastActiveSecs && (
      <span key="active" data-tip={formatMessage(MESSAGES.activityHint)}>
        {formatMessage(MESSAGES.activeAgo, { time: formatAgo(lastActiveSecs) })}
      </span>
    ),
  ].filter(Boolean);
  const person = isOwnerKnown ? owner : listing.source.pubkey;
  return (
    <article
      ref={setCard}
      aria-label={name}
      className="flex flex-col rounded-lg border border-line bg-card [&_svg]:overflow-visible"
    >
      {isJoined ? (
        <Link to={address} aria-label={formatMessage(MESSAGES.openName, { name })} tabIndex={-1}>
          <ListingBanner community={community} />
        </Link>
      ) : (
        <ListingBanner community={community} />
      )}
      <div className="flex min-h-0 flex-1 flex-col gap-2.5 overflow-clip p-3">
        <div className="flex items-center gap-3">
          <CommunityTile name={name} communityId={communityId} icon={icon} className="size-11 rounded-md text-base" />
          <div className="min-w-0 flex-1">
            <h2 className="truncate text-base font-semibold">
              {isJoined ? (
                <Link to={address} className="hover:underline">
                  <bdi>{name}</bdi>
                </Link>
              ) : (
                <bdi>{name}</bdi>
              )}
            </h2>
            <p className="flex min-h-4.5 items-center gap-1 text-sm whitespace-nowrap text-muted-foreground [&>span+span]:before:me-1 [&>span+span]:before:content-['·']">
              {facts.length > 0 && <Hash aria-hidden className="size-3 flex-none stroke-2" />}
              {facts}
            </p>
          </div>
        </div>
        {description && <p className="line-clamp-2 text-sm wrap-anywhere">{description}</p>}
        <div className="mt-auto grid grid-cols-1 justify-items-start gap-1.5 text-sm text-muted-foreground *:max-w-full">
          <ProfilePreviewCard pubkey={person}>
            <button type="button" className="flex max-w-full min-w-0 items-center gap-1.5 hover:text-foreground">
              <PersonAvatar pubkey={person} className="size-5" />
              <span className="truncate">
                {formatMessage(MESSAGES.attribution, {
                  owned: String(isOwnerKnown),
                  name: <UserName pubkey={person} />,
                })}
              </span>
            </button>
          </ProfilePreviewCard>
          {community.boosts.length > 0 && <BoostedBy boosts={community.boosts} named={community.boosts} />}
        </div>
        <div className="flex items-center gap-1">
          {isDissolved ? (
            <Button size="small" disabled className="flex-1">
              {formatMessage(MESSAGES.dissolved)}
            </Button>
          ) : (
            <>
              <Link
                to={isJoined ? address : inviteUrlToPath(listing.inviteUrl)}
                className={cn(buttonClass({ size: 'small' }), 'flex-1')}
              >
                {formatMessage(isJoined ? MESSAGES.open : MESSAGES.join)}
              </Link>
              <CopyLinkButton inviteUrl={listing.inviteUrl} />
            </>
          )}
          {isOwn && <ListingOptions listing={listing} name={name} />}
        </div>
      </div>
    </article>
  );
}

/** Tells the page which community's activity to look up, while the card is mounted. */
function useReportShown(
  key: string,
  bundle: ListedCommunity['bundle'],
  publicChannelIds: readonly string[] | undefined,
  onShown: ListingCardReports['onShown'],
): void {
  const report = useEffectEvent(onShown);
  const channels = publicChannelIds?.join(' ');
  useEffect(() => {
    const community = channels === undefined ? undefined : communityOfBundle(bundle);
    if (!community || channels === undefined) return undefined;
    report(key, { community, publicChannelIds: channels.split(' ').filter(Boolean) });
    return () => report(key, null);
  }, [key, bundle, channels]);
}

function CopyLinkButton({ inviteUrl }: { readonly inviteUrl: string }) {
  const { formatMessage } = useAppIntl();
  const [isCopied, setCopied] = useBriefly<boolean>(COPIED_MS);
  return (
    <IconButton
      label={formatMessage(MESSAGES.copyInviteLink)}
      onClick={() => void copyOrToast(inviteUrl).then(setCopied)}
    >
      {isCopied ? <Check /> : <Copy />}
    </IconButton>
  );
}

function ListingOptions({ listing, name }: { readonly listing: DiscoverListing; readonly name: string }) {
  const { formatMessage } = useAppIntl();
  const { unlistLinks } = useDiscoverUnlist();
  const [isRemoving, setRemoving] = useState(false);
  const [isOpen, setOpen] = useState(false);
  const remove = async () => {
    setRemoving(true);
    try {
      await unlistLinks([listing.linkSigner], [listing]);
      toast({
        title: formatMessage(MESSAGES.removedTitle),
        description: formatMessage(MESSAGES.removedDescription, { name }),
      });
    } catch (error) {
      toastFailure(formatMessage(MESSAGES.removeFailed), error);
    }
    setRemoving(false);
  };
  return (
    <DropdownMenu open={isOpen} onOpenChange={(isWanted) => setOpen(isWanted && !isRemoving)}>
      <DropdownMenuTrigger asChild>
        <IconButton label={formatMessage(MESSAGES.options)} aria-disabled={isRemoving}>
          {isRemoving ? <Spinner className="size-4" /> : <EllipsisVertical />}
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuItem destructive onSelect={() => void remove()}>
          <Trash2 />
          {formatMessage(MESSAGES.remove)}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
