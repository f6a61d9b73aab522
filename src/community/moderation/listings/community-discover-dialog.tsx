import { Check, Copy, Rocket } from 'lucide-react';
import { useEffect, useRef, useState, type CSSProperties } from 'react';
import { BOOST_LEVEL_THRESHOLDS, boostLevel } from '#src/core/boosts.ts';
import { nowMs } from '#src/core/clock.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Confetti } from '#src/personal/sovra/celebration/confetti.tsx';
import { closeFanfare, openFanfare, playFanfare } from '#src/personal/sovra/celebration/fanfare.ts';
import { GiftBackdrop } from '#src/personal/sovra/celebration/gift-backdrop.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { ChromeDialogContent, Dialog, DialogDescription } from '#src/shell/ui/overlays/dialog.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { BOOST_MESSAGES, BoostedBy } from '#src/chat/render/cards/boosted-by.tsx';
import { BOOST_TINT } from '#src/chat/timeline/panels/members/member-boosters.ts';
import { BOOST_WINDOW_SECONDS } from '#src/community/admin/listings/boost-events.ts';
import type { DiscoverListing } from '#src/community/admin/listings/listing-events.ts';
import { useCommunityBoosts } from '#src/community/admin/listings/use-community-boosts.ts';
import { useDiscoverListings } from '#src/community/admin/listings/use-discover-listings.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useLinkCopies } from '../invites/link-field.tsx';
import { CommunityIcon } from './community-icon.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'communityDiscoverDialog.title', defaultMessage: 'Boost {name}' },
  thisCommunity: { id: 'communityDiscoverDialog.thisCommunity', defaultMessage: 'this community' },
  pitch: {
    id: 'communityDiscoverDialog.pitch',
    defaultMessage: 'Show it on Discover to people who follow you, and help it level up.',
  },
  beFirst: { id: 'communityDiscoverDialog.beFirst', defaultMessage: "Nobody's boosting it yet. Be the first." },
  boostedUntil: { id: 'communityDiscoverDialog.boostedUntil', defaultMessage: 'Boosting until {date}' },
  renew: { id: 'communityDiscoverDialog.renew', defaultMessage: 'Boost again' },
  unboost: { id: 'communityDiscoverDialog.unboost', defaultMessage: 'Remove boost' },
  boost: { id: 'communityDiscoverDialog.boost', defaultMessage: 'Boost' },
  boosting: { id: 'communityDiscoverDialog.boosting', defaultMessage: 'Boosting…' },
  boostHint: {
    id: 'communityDiscoverDialog.boostHint',
    defaultMessage: 'Takes a few seconds of work. Lasts 30 days.',
  },
  boostFailed: { id: 'communityDiscoverDialog.boostFailed', defaultMessage: "Couldn't update your boost" },
  listedBy: { id: 'communityDiscoverDialog.listedBy', defaultMessage: "On Discover via {name}'s invite" },
  copyInvite: { id: 'communityDiscoverDialog.copyInvite', defaultMessage: 'Copy invite link' },
});
const LEVEL = messageDescriptorMap({
  count: { id: 'communityDiscoverDialog.count', defaultMessage: '{count, plural, one {# boost} other {# boosts}}' },
  maxLevel: { id: 'communityDiscoverDialog.maxLevel', defaultMessage: 'Top level' },
  toNext: {
    id: 'communityDiscoverDialog.toNext',
    defaultMessage: '{needed, plural, one {# more} other {# more}} for level {next}',
  },
  progress: { id: 'communityDiscoverDialog.levelProgress', defaultMessage: 'Boost level progress' },
});

/** A boost can be renewed during its last week. */
const RENEWABLE_MS = 604_800_000;

/** Lets members recommend their community to their followers. */
export function CommunityDiscoverDialog({ onClose }: { readonly onClose: () => void }) {
  const { formatMessage } = useAppIntl();
  const { control, members, name } = useCommunityPage();
  const { isLoading, listings } = useDiscoverListings(control);
  const title = formatMessage(MESSAGES.title, { name: name || formatMessage(MESSAGES.thisCommunity) });
  const boosts = useCommunityBoosts(listings, members);
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <ChromeDialogContent title={title}>
        <GiftBackdrop stars={false} className="bottom-auto h-56 mask-b-from-20%" />
        <div className="dialog-header relative">
          <BoostIconTile />
          <h2 className="mt-3 text-xl font-semibold">{title}</h2>
          <DialogDescription className="text-balance">{formatMessage(MESSAGES.pitch)}</DialogDescription>
        </div>
        {isLoading || listings.length === 0 ? (
          <div className="skeleton h-56" />
        ) : (
          <>
            {boosts.isLoading ? <div className="skeleton h-16" /> : <BoostLevelMeter count={boosts.boosts.length} />}
            {boosts.boosts.length > 0 && <BoostedBy boosts={boosts.boosts} named={boosts.boosts} showLevel={false} />}
            {!boosts.isLoading && boosts.boosts.length === 0 && (
              <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.beFirst)}</p>
            )}
            <OwnBoost boosts={boosts} />
            <ul className="grid gap-1">
              {listings.map((listing) => (
                <DiscoverListingRow key={listing.source.id} listing={listing} />
              ))}
            </ul>
          </>
        )}
      </ChromeDialogContent>
    </Dialog>
  );
}

function BoostIconTile() {
  const { communityId, control, name } = useCommunityPage();
  return (
    <span aria-hidden className="relative size-18">
      <CommunityIcon
        communityId={communityId}
        icon={control?.metadata?.icon}
        name={name}
        className="size-full bg-wash-2 text-2xl"
      />
      <span
        className="absolute -end-2 -bottom-2 grid size-7 place-items-center rounded-full bg-(--tint) text-black"
        style={BOOST_TINT}
      >
        <Rocket className="size-4" />
      </span>
    </span>
  );
}

/** The account's own boost. */
function OwnBoost({ boosts }: { readonly boosts: ReturnType<typeof useCommunityBoosts> }) {
  const { formatMessage, locale } = useAppIntl();
  const { boost, isBoosting, isLoading, isUnboosting, mine, unboost } = boosts;
  const [fanfares, setFanfares] = useState(0);
  const isOpen = useRef(true);
  useEffect(() => {
    isOpen.current = true;
    return () => void (isOpen.current = false);
  }, []);
  const fail = (error: unknown) => toastFailure(formatMessage(MESSAGES.boostFailed), error);
  const start = async () => {
    const fanfare = openFanfare();
    try {
      await boost();
    } catch (error) {
      closeFanfare(fanfare);
      return fail(error);
    }
    if (fanfare) playFanfare(fanfare);
    if (isOpen.current) setFanfares((count) => count + 1);
  };
  const isBusy = isBoosting || isUnboosting;
  const endMs = mine && (mine.event.created_at + BOOST_WINDOW_SECONDS) * 1000;
  return (
    <div className="grid justify-items-center gap-2">
      {endMs && !isBoosting ? (
        <>
          <Pill className="tinted gap-1" style={BOOST_TINT}>
            <Rocket aria-hidden className="size-3" />
            {formatMessage(MESSAGES.boostedUntil, {
              date: new Date(endMs).toLocaleDateString(locale, { dateStyle: 'medium' }),
            })}
          </Pill>
          <div className="flex flex-wrap justify-center gap-2">
            {endMs - nowMs() < RENEWABLE_MS && (
              <Button variant="primary" disabled={isBusy} onClick={() => void start()}>
                {formatMessage(MESSAGES.renew)}
              </Button>
            )}
            <Button variant="ghost" busy={isUnboosting} onClick={() => void unboost().catch(fail)}>
              {formatMessage(MESSAGES.unboost)}
            </Button>
          </div>
        </>
      ) : (
        <>
          <Button
            variant="primary"
            size="large"
            className="w-full"
            busy={isBoosting}
            disabled={isLoading || isUnboosting}
            icon={<Rocket className="size-4" />}
            onClick={() => void start()}
          >
            {formatMessage(isBoosting ? MESSAGES.boosting : MESSAGES.boost)}
          </Button>
          <p className="text-xs text-muted-foreground">{formatMessage(MESSAGES.boostHint)}</p>
        </>
      )}
      {fanfares > 0 && <Confetti key={fanfares} />}
    </div>
  );
}

const TOP = BOOST_LEVEL_THRESHOLDS.at(-1)!;
const widthOf = (boosts: number): string => `${(100 * boosts) / TOP}%`;

/** The community's boost level and the progress towards the next one. */
function BoostLevelMeter({ count }: { readonly count: number }) {
  const { formatMessage } = useAppIntl();
  const { level, next } = boostLevel(count);
  const done = Math.min(count, TOP);
  return (
    <div className="tinted grid gap-2 text-sm" style={BOOST_TINT}>
      <div className="flex justify-between gap-2">
        <strong>{formatMessage(LEVEL.count, { count })}</strong>
        <span className="text-muted-foreground">
          {next === undefined
            ? formatMessage(LEVEL.maxLevel)
            : formatMessage(LEVEL.toNext, { needed: next - count, next: level + 1 })}
        </span>
      </div>
      <div
        role="progressbar"
        aria-label={formatMessage(LEVEL.progress)}
        aria-valuemin={0}
        aria-valuemax={TOP}
        aria-valuenow={done}
        className="relative me-1.5 h-1.5 rounded-full bg-wash-2"
      >
        <span
          className="absolute inset-y-0 start-0 rounded-full bg-current transition-[width] duration-500"
          style={{ width: widthOf(done) }}
        />
        {BOOST_LEVEL_THRESHOLDS.map((threshold, index) => (
          <span
            key={threshold}
            data-tip={formatMessage(BOOST_MESSAGES.levelTitle, { level: index + 1 })}
            className={cn(
              'absolute top-1/2 size-3 -translate-1/2 rounded-full border-2 border-current rtl:translate-x-1/2',
              count >= threshold ? 'bg-current' : 'bg-background',
            )}
            style={{ insetInlineStart: widthOf(threshold) }}
          />
        ))}
      </div>
      <div aria-hidden className="relative me-1.5 h-4 text-xs">
        {BOOST_LEVEL_THRESHOLDS.map((threshold, index) => (
          <span
            key={threshold}
            className={cn(
              'absolute -translate-x-1/2 whitespace-nowrap last:-translate-x-3/4 rtl:translate-x-1/2',
              count >= threshold ? 'font-semibold' : 'text-muted-foreground',
            )}
            style={{ insetInlineStart: widthOf(threshold) } as CSSProperties}
          >
            {formatMessage(BOOST_MESSAGES.level, { level: index + 1 })}
          </span>
        ))}
      </div>
    </div>
  );
}

function DiscoverListingRow({ listing: { inviteUrl, source } }: { readonly listing: DiscoverListing }) {
  const { formatMessage } = useAppIntl();
  const { copied, copy } = useLinkCopies();
  return (
    <li className="flex items-center gap-1 text-sm text-muted-foreground">
      <span className="min-w-0 grow truncate">
        {formatMessage(MESSAGES.listedBy, { name: <UserName key="name" pubkey={source.pubkey} /> })}
      </span>
      <IconButton label={formatMessage(MESSAGES.copyInvite)} onClick={() => void copy(inviteUrl)}>
        {copied === inviteUrl ? <Check className="size-4" /> : <Copy className="size-4" />}
      </IconButton>
    </li>
  );
}
