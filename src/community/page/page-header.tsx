import { MessageSquare } from 'lucide-react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { SyncStatusIndicator } from '#src/shell/ui/sync-status-indicator.tsx';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { ChatHeaderBack } from '#src/chat/timeline/panels/header/chat-header-back.tsx';
import { ChatHeaderTitle, type ChatHeaderTitleProps } from '#src/chat/timeline/panels/header/chat-header-title.tsx';
import { ChannelAvatar, ChatHeaderActions, ChatHeaderBar } from '#src/chat/timeline/room/chat-header.tsx';
import { useSyncActivities } from '#src/chat/timeline/room/use-sync-activities.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { FEED_PANES, PANE_HEADINGS } from './panes/pane-headings.ts';

const MESSAGES = messageDescriptorMap({
  chat: { id: 'ostrel.chat', defaultMessage: 'Chat' },
  feed: { id: 'ostrel.feed', defaultMessage: 'Feed' },
});

export interface PageHeaderProps {
  /** Uncovers the channel list on phones. */
  readonly onBack: () => void;
}

/** Where the reader is. Beside the channel list that is the channel, elsewhere the community with the channel below. */
export function PageHeader({ onBack }: PageHeaderProps) {
  const { channel, name } = useCommunityPage();
  const swipes = useSwipeRailLayout();
  return (
    <ChatHeaderBar>
      {swipes && <ChatHeaderBack onClick={onBack} />}
      <ChatHeaderTitle
        {...usePlaceHeading()}
        avatar={<ChannelAvatar src="/logo.svg" name={name} />}
        context={name || '…'}
      />
      <ChatHeaderActions>
        <SyncStatusIndicator
          activities={useSyncActivities()}
          priorityScope={channel && channelScope(channel.idHex)}
          className="touch:size-11"
        />
      </ChatHeaderActions>
    </ChatHeaderBar>
  );
}

function usePlaceHeading(): Pick<ChatHeaderTitleProps, 'glyph' | 'title' | 'topic'> {
  const { formatMessage } = useAppIntl();
  const { channel, view } = useCommunityPage();
  if (view !== 'channel') {
    const { icon: Icon, ...title } = PANE_HEADINGS[view];
    return {
      glyph: (size) => <Icon aria-hidden className={size} />,
      title: formatMessage(FEED_PANES.has(view) ? MESSAGES.feed : title),
    };
  }
  if (channel?.idHex === MAIN_CHANNEL_ID) {
    return {
      glyph: (size) => <MessageSquare aria-hidden className={size} />,
      title: formatMessage(MESSAGES.chat),
      topic: channel.topic,
    };
  }
  return {
    glyph: (size) => <ChannelGlyph isPrivate={channel?.isPrivate} view={channel?.view} className={size} />,
    title: channel?.name ?? '…',
    topic: channel?.topic,
  };
}
