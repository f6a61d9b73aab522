'use no memo';

import { MessageCircle } from 'lucide-react';
import { isConfiguredCommunity, MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { ColumnRow } from '#src/shell/ui/panes/column-row.tsx';
import { wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { MentionBadge } from '#src/shell/ui/status/mention-badge.tsx';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { usePageParts } from '#src/community/view/panes/page-parts.ts';
import { FEED_PANES, PLACE_HEADINGS } from '../panes/place-headings.ts';
import { useCommunityUnread } from '#src/community/view/read-marks/unread-context.ts';

const MESSAGES = messageDescriptorMap({
  chat: { id: 'ostrel.chat', defaultMessage: 'Chat' },
  unread: { id: 'serverRail.unreadMessages', defaultMessage: 'Unread messages' },
});

/** The links to a community's main pages, above its channels. */
export function ColumnPlaces({ onSelect }: { readonly onSelect: () => void }) {
  const place = { onSelect };
  return (
    <div>
      {isConfiguredCommunity(useCommunityPage().communityId) && <PaneRow pane="profile" {...place} />}
      <PaneRow pane="all" {...place} />
      <MainChatRow {...place} />
      <PaneRow pane="dialogs" {...place} />
      <PaneRow pane="topics" {...place} />
    </div>
  );
}

interface PaneRowProps {
  readonly pane: keyof typeof PLACE_HEADINGS;
  readonly onSelect: () => void;
}

function PaneRow({ onSelect, pane }: PaneRowProps) {
  const { formatMessage } = useAppIntl();
  const { communityId, view } = useCommunityPage();
  const { panes } = usePageParts();
  const Pane = panes[pane];
  if (!Pane) return null;
  const { icon: Icon, ...name } = PLACE_HEADINGS[pane];
  return (
    <ColumnRow
      {...wayTo(Pane)}
      to={buildRoutePath({ kind: 'tavrine', communityId, pane })}
      icon={<Icon aria-hidden />}
      name={formatMessage(name)}
      isCurrent={pane === 'all' ? FEED_PANES.has(view) : view === pane}
      onSelect={onSelect}
    />
  );
}

function MainChatRow({ onSelect }: Pick<PaneRowProps, 'onSelect'>) {
  const { formatMessage } = useAppIntl();
  const { channel, channels, communityId, view } = useCommunityPage();
  const unread = useCommunityUnread().byChannel.get(MAIN_CHANNEL_ID);
  // Other communities have no such channel.
  if (channels.length > 0 && !channels.some(({ idHex }) => idHex === MAIN_CHANNEL_ID)) return null;
  const isCurrent = view === 'channel' && channel?.idHex === MAIN_CHANNEL_ID;
  return (
    <ColumnRow
      to={buildRoutePath({ kind: 'tavrine', communityId, channelId: MAIN_CHANNEL_ID })}
      icon={<MessageCircle aria-hidden />}
      name={formatMessage(MESSAGES.chat)}
      isCurrent={isCurrent}
      isUnread={unread !== undefined}
      mark={
        unread && (
          // Hidden for the open channel, where new messages are visible. On phones, the column covers the chat, so it
          // is shown there.
          <span className={isCurrent ? 'hidden swipes:contents' : 'contents'}>
            {unread.mention ? (
              <MentionBadge />
            ) : (
              <UnreadDot
                label={formatMessage(MESSAGES.unread)}
                className="sidebar:group-data-collapsed/column:absolute sidebar:group-data-collapsed/column:top-1.5 sidebar:group-data-collapsed/column:right-1.5"
              />
            )}
          </span>
        )
      }
      onSelect={onSelect}
    />
  );
}
