import { Check } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import type { InviteInboxItem } from '#src/community/admin/invites/received/direct-invites.ts';
import { StrangersMedia } from '#src/dm/ui/people/strangers-media.tsx';
import { CommunityTile } from './community-tile.tsx';

const MESSAGES = messageDescriptorMap({
  keysBy: { id: 'invitesPage.row.keysBy', defaultMessage: 'Updated keys by {name}' },
  invitedBy: { id: 'invitesPage.row.invitedBy', defaultMessage: 'Invited by {name}' },
  channelsIncluded: {
    id: 'invitesPage.row.channelsIncluded',
    defaultMessage: '{count, plural, one {# channel included} other {# channels included}}',
  },
  unread: { id: 'invitesPage.row.unread', defaultMessage: 'Unread' },
});

export interface InviteRowProps {
  readonly item: InviteInboxItem;
  readonly selected: boolean;
  /** Whether it comes from a stranger. Then its images don't load. */
  readonly request?: boolean;
  readonly onOpen: () => void;
}

export function InviteRow({ item, onOpen, request = false, selected }: InviteRowProps) {
  const { formatMessage } = useAppIntl();
  const { bundle, catchUp, communityId, name, receivedAt, sender } = item.invite;
  const isUnread = item.unread && !request;
  const sentBy = formatMessage(catchUp ? MESSAGES.keysBy : MESSAGES.invitedBy, {
    name: <UserName key="name" pubkey={sender} />,
  });
  return (
    <button
      type="button"
      aria-current={selected || undefined}
      onClick={onOpen}
      className={cn(
        'cut-sm flex w-full items-center gap-3 px-2 py-2 text-start transition-colors duration-120',
        selected ? 'bg-wash-3' : isUnread ? 'bg-wash hover:bg-wash-2' : 'hover:bg-wash',
      )}
    >
      <CommunityTile
        name={name}
        communityId={communityId}
        icon={request ? undefined : bundle.icon}
        className="size-12 rounded-md text-lg"
      />
      <span className="grid min-w-0 flex-1">
        <span className="flex items-baseline gap-2">
          <span className={cn('min-w-0 flex-1 truncate text-base', isUnread ? 'font-semibold' : 'font-medium')}>
            {name}
          </span>
          <span className="num flex-none text-xs text-muted-foreground">
            <ShortAge since={receivedAt} />
          </span>
        </span>
        <span className="flex min-w-0 items-center gap-1 text-sm text-muted-foreground">
          {!request && <Check aria-hidden className="size-3.5 flex-none" />}
          <span className="truncate">
            <StrangersMedia isStranger={request}>{sentBy}</StrangersMedia>
          </span>
        </span>
        {bundle.channels.length > 0 && (
          <span className="truncate text-xs text-muted-foreground">
            {formatMessage(MESSAGES.channelsIncluded, { count: bundle.channels.length })}
          </span>
        )}
      </span>
      {isUnread && <UnreadDot label={formatMessage(MESSAGES.unread)} />}
    </button>
  );
}
