import { Award, Compass, Users, Zap } from 'lucide-react';
import { useContext, useState, type ReactNode } from 'react';
import { useFollowList } from '#src/accounts/lists/follows/use-follow-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { isIos } from '#src/core/config/platform.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';
import { Link } from '#src/shell/routes/router.tsx';
import { useOpenProfile } from '#src/shell/routes/use-open-profile.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { ShowAvatarsContext } from '#src/shell/ui/people/avatar.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { CommunityIcon } from '#src/community/moderation/listings/community-icon.tsx';
import { AreasOfPerson } from '#src/community/settings/areas/summary/areas-of-person.tsx';
import { useSharedFollowers } from '../data/follow-numbers.ts';
import { useProfileBadges, type ProfileBadge } from '../data/profile-badges.ts';
import { useSharedCommunity } from '../data/use-shared-community.ts';
import { shownFields } from './shown-fields.ts';
import { ProfileFieldValue } from './profile-field-value.tsx';

const MESSAGES = messageDescriptorMap({
  about: { id: 'profileDialog.about', defaultMessage: 'About' },
  lightning: { id: 'profileDialog.lightning', defaultMessage: 'Lightning' },
  website: { id: 'profileDialog.website', defaultMessage: 'Website' },
  badges: { id: 'profileDialog.badges', defaultMessage: 'Badges' },
  sharedFollowers: {
    id: 'profileDialog.sharedFollowers',
    defaultMessage: '{count, plural, one {# shared follower} other {# shared followers}}',
  },
  viewAll: { id: 'profileDialog.viewAll', defaultMessage: 'View all {count}' },
});

const FIRST_FOLLOWERS = 5;

interface DetailsProps {
  readonly pubkey: Pubkey;
}

/** Further details of a profile. Missing ones leave no gap. */
export function ProfileDetails({ pubkey }: DetailsProps) {
  const entries = useAboutEntries(pubkey);
  const hasAbout = entries.length > 0;
  return (
    <div className={cn('mt-6 grid items-start gap-4', hasAbout && 'lg:grid-cols-[1fr_18rem]')}>
      {hasAbout && <About entries={entries} />}
      <div className={cn('grid items-start gap-4', !hasAbout && 'sm:grid-cols-2')}>
        <AreasOfPerson
          pubkey={pubkey}
          frame={(summary) => <div className="settings-panel min-w-0 p-4">{summary}</div>}
        />
        <Badges pubkey={pubkey} />
        <SharedCommunityCard pubkey={pubkey} />
        <SharedFollowers pubkey={pubkey} />
      </div>
    </div>
  );
}

interface SectionProps {
  readonly title: string;
  readonly icon?: ReactNode;
  readonly children: ReactNode;
}

const Section = ({ title, icon, children }: SectionProps) => (
  <section className="settings-panel min-w-0 p-4">
    <h3 className="caps mb-3 flex items-center gap-1.5 border-0! [&>svg]:size-3.5">
      {icon}
      {title}
    </h3>
    <div className="border-0!">{children}</div>
  </section>
);

interface AboutEntry {
  readonly label: string;
  readonly value: ReactNode;
}

/** The entries of the "About" section, besides the short description. */
function useAboutEntries(pubkey: string): readonly AboutEntry[] {
  const { formatMessage } = useAppIntl();
  const { event, metadata } = useAuthor(pubkey).data ?? {};
  const website = sanitizeUrl(metadata?.website);
  const lightning = isIos() ? undefined : metadata?.lud16;
  const fields = shownFields(event?.content ?? '');
  return [
    ...(lightning
      ? [{ label: formatMessage(MESSAGES.lightning), value: <LightningAddress address={lightning} /> }]
      : []),
    ...[...(website ? [[formatMessage(MESSAGES.website), website] as const] : []), ...fields].map(([label, value]) => ({
      label,
      value: <ProfileFieldValue {...{ pubkey, value }} />,
    })),
  ];
}

const LightningAddress = ({ address }: { readonly address: string }) => (
  <span className="flex items-center gap-1.5 wrap-anywhere">
    <Zap aria-hidden className="size-4 shrink-0" />
    {address}
  </span>
);

function About({ entries }: { readonly entries: readonly AboutEntry[] }) {
  const { formatMessage } = useAppIntl();
  return (
    <Section title={formatMessage(MESSAGES.about)}>
      <dl className="grid gap-3">
        {entries.map(({ label, value }, index) => (
          // Entries have no identity or state of their own, so the index is sufficient.
          <div key={index} className="grid gap-0.5">
            <dt className="text-sm text-muted-foreground empty:hidden">{label}</dt>
            <dd className="min-w-0">{value}</dd>
          </div>
        ))}
      </dl>
    </Section>
  );
}

function Badges({ pubkey }: DetailsProps) {
  const { formatMessage } = useAppIntl();
  const { data: badges = [] } = useProfileBadges(pubkey);
  const isShown = useContext(ShowAvatarsContext);
  if (badges.length === 0) return null;
  return (
    <Section title={formatMessage(MESSAGES.badges)} icon={<Award aria-hidden />}>
      <ul className="grid grid-cols-3 gap-3">
        {badges.map((badge) => (
          <BadgeTile key={badge.addr} badge={badge} isShown={(url) => isShown(url, pubkey)} />
        ))}
      </ul>
    </Section>
  );
}

interface BadgeTileProps {
  readonly badge: ProfileBadge;
  /** Whether images at this address load automatically. */
  readonly isShown: (url: string) => boolean;
}

function BadgeTile({ badge: { name, description, image, thumb }, isShown }: BadgeTileProps) {
  const picture = thumb ?? image;
  const place = (
    <span className="grid size-full place-items-center bg-wash-2 text-muted-foreground">
      <Award aria-hidden className="size-6" />
    </span>
  );
  return (
    <li data-tip={description ? `${name}: ${description}` : name} className="grid min-w-0 gap-1 text-center text-xs">
      <span className="aspect-square overflow-hidden rounded-md">
        <FallbackImage
          src={picture && isShown(picture) ? picture : undefined}
          fallback={place}
          alt=""
          loading="lazy"
          className="size-full object-cover"
        />
      </span>
      <span className="truncate">{name}</span>
    </li>
  );
}

function SharedCommunityCard({ pubkey }: DetailsProps) {
  const community = useSharedCommunity(pubkey);
  if (!community) return null;
  return (
    <Section title="OSTREL" icon={<Compass aria-hidden />}>
      <Link to={`/c/${community.idHex}`} className="flex items-center gap-2.5 font-medium hover:underline">
        <CommunityIcon communityId={community.idHex} icon={community.icon} name={community.name} className="size-8" />
        <span className="truncate">{community.name}</span>
      </Link>
    </Section>
  );
}

function SharedFollowers({ pubkey }: DetailsProps) {
  const { formatMessage } = useAppIntl();
  const user = useCurrentUser().user;
  const followed = useFollowList().data?.pubkeys ?? [];
  const isOther = user !== undefined && user.pubkey !== pubkey;
  const { data: shared = [] } = useSharedFollowers(isOther ? pubkey : undefined, followed);
  const [showsAll, setShowsAll] = useState(false);
  if (shared.length === 0) return null;
  const isCut = !showsAll && shared.length > FIRST_FOLLOWERS;
  return (
    <Section title={formatMessage(MESSAGES.sharedFollowers, { count: shared.length })} icon={<Users aria-hidden />}>
      <ul className="grid grid-cols-1 gap-1">
        {shared.slice(0, isCut ? FIRST_FOLLOWERS : undefined).map((follower) => (
          <SharedFollowerRow key={follower} pubkey={follower} />
        ))}
      </ul>
      {isCut && (
        <Button size="small" className="mt-2" onClick={() => setShowsAll(true)}>
          {formatMessage(MESSAGES.viewAll, { count: shared.length })}
        </Button>
      )}
    </Section>
  );
}

function SharedFollowerRow({ pubkey }: { readonly pubkey: string }) {
  const openProfile = useOpenProfile();
  const name = useDisplayName(pubkey, useAuthor(pubkey).data?.metadata);
  return (
    <li>
      <button
        type="button"
        className="flex w-full items-center gap-2.5 rounded-md py-1 text-start hover:bg-wash touch:min-h-11"
        onClick={() => openProfile(pubkey)}
      >
        <PersonAvatar pubkey={pubkey} className="size-7" />
        <span className="name truncate">
          <UserName pubkey={pubkey} name={name} />
        </span>
      </button>
    </li>
  );
}
