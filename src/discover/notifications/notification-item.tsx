import { AtSign, Mail } from 'lucide-react';
import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useSyncExternalStore } from 'react';
import { useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { subscribeNamesakes } from '#src/core/profiles/distinct-name.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { truncateNotificationText } from '#src/core/wire/notify-candidates.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import { mentionNames } from '#src/notify/identities/author-identity.ts';
import { extractNostrMentions, notificationPreviewText } from '#src/notify/text/notification-text.ts';
import type { NotificationRow } from './notification-rows.ts';

/** Query key of the names of mentioned users. */
const mentionNamesKey = (pubkeys: readonly string[]) => ['mention-names', pubkeys.join()] as const;

const MESSAGES = messageDescriptorMap({
  unread: { id: 'notificationsPage.unread', defaultMessage: 'Unread' },
  mentionedYou: { id: 'notificationsPage.mentionedYou', defaultMessage: 'Mentioned you' },
  inviteFrom: { id: 'notificationsPage.inviteFrom', defaultMessage: 'Invite from {name}' },
  invitedYou: { id: 'notificationsPage.invitedYou', defaultMessage: 'Invited you to {name}' },
  sentUpdatedKeys: { id: 'notificationsPage.sentUpdatedKeys', defaultMessage: 'Sent updated keys for {name}' },
});

export interface NotificationItemProps {
  readonly row: NotificationRow;
  /** Name of the place that it comes from. */
  readonly source: string;
  readonly onOpen: () => void;
}

export function NotificationItem({ onOpen, row, source }: NotificationItemProps) {
  const { formatMessage } = useAppIntl();
  const { author, createdAt, kind, unread } = row;
  const person = <UserName key="name" pubkey={author} />;
  const KindIcon = kind === 'invite' ? Mail : AtSign;
  return (
    <button
      type="button"
      onClick={onOpen}
      className={cn(
        'cut-sm flex w-full items-start gap-3 px-3 py-2.5 text-start transition-colors duration-120',
        unread ? 'bg-wash hover:bg-wash-2' : 'hover:bg-wash',
      )}
    >
      <PersonAvatar pubkey={author} className="size-10" />
      <span className="grid min-w-0 flex-1">
        <span className="flex min-w-0 items-center gap-1.5">
          <KindIcon aria-hidden className="size-3.5 flex-none text-muted-foreground" />
          <span className={cn('min-w-0 flex-1 truncate text-base', unread ? 'font-semibold' : 'font-medium')}>
            {kind === 'invite' ? formatMessage(MESSAGES.inviteFrom, { name: person }) : person}
          </span>
          <span className="num flex-none text-xs text-muted-foreground">
            <ShortAge since={createdAt} />
          </span>
        </span>
        <span className="truncate text-xs text-muted-foreground">{source}</span>
        <span className={cn('line-clamp-2 wrap-anywhere text-sm', !unread && 'text-muted-foreground')}>
          {row.kind === 'mention' ? (
            <MentionText content={row.content} />
          ) : (
            formatMessage(row.isCatchUp ? MESSAGES.sentUpdatedKeys : MESSAGES.invitedYou, { name: row.communityName })
          )}
        </span>
      </span>
      {unread && <UnreadDot label={formatMessage(MESSAGES.unread)} className="mt-2" />}
    </button>
  );
}

/** Shows names for mentioned users, including the reader. */
function MentionText({ content }: { readonly content: string }) {
  const { formatMessage } = useAppIntl();
  const sources = { nostr: useNostr().nostr, queryClient: useQueryClient(), mediaPolicy: useMediaPolicy() };
  const people = extractNostrMentions(content);
  const { data: names, isLoading } = useQuery({
    queryKey: mentionNamesKey(people),
    queryFn: people.length > 0 ? () => mentionNames(sources, content) : skipToken,
    staleTime: Infinity,
    networkMode: 'always',
  });
  const read = () => notificationPreviewText(content, names);
  const text = useSyncExternalStore(subscribeNamesakes, read, read);
  if (isLoading) return '\u00a0';
  return truncateNotificationText(text) || formatMessage(MESSAGES.mentionedYou);
}
