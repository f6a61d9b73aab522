import type { Pubkey } from '#src/core/contracts/ids.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { useFollowingOf, useNip85FollowerCount } from '../data/follow-numbers.ts';

export function FollowNumbers({ pubkey }: { readonly pubkey: Pubkey }) {
  const { formatNumber } = useAppIntl();
  const { data: following = null, isLoading: isFollowingLoading } = useFollowingOf(pubkey);
  const { data: followers = null, isLoading: areFollowersLoading } = useNip85FollowerCount(pubkey);
  const compact = (count: number) => formatNumber(count, { notation: 'compact' });
  if (following === null && followers === null) {
    return isFollowingLoading || areFollowersLoading ? <Skeleton className="h-5 w-44" /> : null;
  }
  return (
    <p className="flex flex-wrap gap-x-4 text-sm text-muted-foreground">
      {following !== null && (
        <span>
          <AppMessage
            id="profileDialog.followingCount"
            defaultMessage="<count>{formatted}</count> <label>Following</label>"
            values={{ ...PARTS, formatted: compact(following) }}
          />
        </span>
      )}
      {followers !== null && followers > 0 && (
        <span>
          <AppMessage
            id="profileDialog.followerCount"
            defaultMessage="<count>{formatted}</count> <label>{n, plural, one {Follower} other {Followers}}</label>"
            values={{ ...PARTS, n: followers, formatted: compact(followers) }}
          />
        </span>
      )}
    </p>
  );
}

const PARTS = {
  count: (parts: React.ReactNode) => <strong className="num text-foreground">{parts}</strong>,
  label: (parts: React.ReactNode) => parts,
};
