'use no memo';

// Badges on icons that link to pages of the app.
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { useCommunityUnread } from '#src/community/view/read-marks/unread-context.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

const DmUnreadMark = lazyPart('page', async () => (await import('#src/dm/read-marks/unread-mark.tsx')).DmUnreadMark);
const UnreadInvitesMark = lazyPart(
  'page',
  async () => (await import('#src/discover/join/invites-mark.tsx')).InvitesMark,
);

const UNREAD = { id: 'serverRail.unreadMessages', defaultMessage: 'Unread messages' };

interface PlaceMarkProps {
  readonly className: string;
}

/** Shown while a private message is unread. */
export const MessagesMark = (props: PlaceMarkProps) => (
  <LaterPart>
    <DmUnreadMark {...props} />
  </LaterPart>
);

/** Shown while an invite is unread. Invites are listed among the notifications. */
export const InvitesMark = (props: PlaceMarkProps) => (
  <LaterPart>
    <UnreadInvitesMark {...props} />
  </LaterPart>
);

/** On a community's page: shown while a mention in any of its channels is unread, or an invite. */
export function NotificationsMark(props: PlaceMarkProps) {
  const { formatMessage } = useAppIntl();
  const isMentioned = [...useCommunityUnread().byChannel.values()].some(({ mention }) => mention);
  return isMentioned ? <UnreadDot label={formatMessage(UNREAD)} {...props} /> : <InvitesMark {...props} />;
}
