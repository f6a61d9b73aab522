import { Rocket } from 'lucide-react';
import { boostLevel, type DiscoverBoost } from '#src/core/boosts.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ProfilePreviewCard } from '#src/shell/ui/people/profile-preview-card.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { BOOST_TINT } from '#src/chat/timeline/panels/members/member-boosters.ts';

export const BOOST_MESSAGES = messageDescriptorMap({
  named: {
    id: 'boostedBy.named',
    defaultMessage:
      '{others, plural, =0 {Boosted by {name}} one {Boosted by {name} and # other} other {Boosted by {name} and # others}}',
  },
  count: { id: 'boostedBy.count', defaultMessage: '{count, plural, one {# boost} other {# boosts}}' },
  level: { id: 'boostedBy.level', defaultMessage: 'Lv {level}' },
  levelTitle: { id: 'boostedBy.levelTitle', defaultMessage: 'Boost level {level}' },
});

const MAX_AVATARS = 3;

export interface BoostedByProps {
  readonly boosts: readonly DiscoverBoost[];
  /** The boosters whose names may be shown, the most prominent first. */
  readonly named: readonly DiscoverBoost[];
  readonly showLevel?: boolean;
}

/** One line that shows who has boosted a community. */
export function BoostedBy({ boosts, named, showLevel = true }: BoostedByProps) {
  const { formatMessage } = useAppIntl();
  const [first] = named;
  const icon = <Rocket aria-hidden className="tinted size-3.5 flex-none" style={BOOST_TINT} />;
  return (
    <div className="flex min-w-0 items-center gap-1.5 text-sm text-muted-foreground">
      {first ? (
        <ProfilePreviewCard pubkey={first.pubkey}>
          <button type="button" className="flex min-w-0 items-center gap-1.5 text-start hover:text-foreground">
            {icon}
            <span className="flex flex-none -space-x-1">
              {named.slice(0, MAX_AVATARS).map(({ pubkey }) => (
                <PersonAvatar key={pubkey} pubkey={pubkey} className="size-4" />
              ))}
            </span>
            <span className="truncate">
              {formatMessage(BOOST_MESSAGES.named, {
                name: <UserName key="name" pubkey={first.pubkey} />,
                others: boosts.length - 1,
              })}
            </span>
          </button>
        </ProfilePreviewCard>
      ) : (
        <>
          {icon}
          <span className="truncate">{formatMessage(BOOST_MESSAGES.count, { count: boosts.length })}</span>
        </>
      )}
      {showLevel && <BoostLevelPill count={boosts.length} />}
    </div>
  );
}

function BoostLevelPill({ count }: { readonly count: number }) {
  const { formatMessage } = useAppIntl();
  const { level } = boostLevel(count);
  if (level === 0) return null;
  return (
    <Pill
      className="tinted flex-none gap-1"
      style={BOOST_TINT}
      data-tip={formatMessage(BOOST_MESSAGES.levelTitle, { level })}
    >
      <Rocket aria-hidden className="size-3" />
      {formatMessage(BOOST_MESSAGES.level, { level })}
    </Pill>
  );
}
