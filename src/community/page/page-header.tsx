import { ArrowLeft, MessageSquare } from 'lucide-react';
import type { ReactNode } from 'react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { IconButton } from '#src/shell/ui/icon-button.tsx';
import { SyncStatusIndicator } from '#src/shell/ui/sync-status-indicator.tsx';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { ChannelAvatar, ChatHeaderActions, ChatHeaderBar } from '#src/chat/timeline/room/chat-header.tsx';
import { useSyncActivities } from '#src/chat/timeline/room/use-sync-activities.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { FEED_PANES, PANE_HEADINGS } from './panes/pane-headings.ts';

const MESSAGES = messageDescriptorMap({
  back: { id: 'chatHeader.back', defaultMessage: 'Back to channels' },
  chat: { id: 'ostrel.chat', defaultMessage: 'Chat' },
  feed: { id: 'ostrel.feed', defaultMessage: 'Feed' },
});

export interface PageHeaderProps {
  /** Uncovers the channel list on phones. */
  readonly onBack: () => void;
}

/** Where the reader is. Beside the channel list that is the channel, elsewhere the community with the channel below. */
export function PageHeader({ onBack }: PageHeaderProps) {
  const { formatMessage } = useAppIntl();
  const { channel, name } = useCommunityPage();
  const swipes = useSwipeRailLayout();
  const { glyph, title, topic } = usePlaceHeading();
  return (
    <ChatHeaderBar>
      {swipes && (
        <IconButton label={formatMessage(MESSAGES.back)} onClick={onBack} className="touch:size-11">
          <ArrowLeft />
        </IconButton>
      )}
      <span className="ms-1 text-muted-foreground max-sidebar:hidden [&>*]:size-5">{glyph}</span>
      <div className="min-w-0 flex-1 max-sidebar:hidden">
        <h1 className="truncate text-base leading-4.5 font-semibold">{title}</h1>
        {topic && <p className="truncate text-xs text-muted-foreground">{topic}</p>}
      </div>
      <span className="flex-none sidebar:hidden">
        <ChannelAvatar src="/logo.svg" name={name} />
      </span>
      <div className="min-w-0 flex-1 sidebar:hidden">
        <p className="truncate text-base leading-4.5 font-semibold">{name || '…'}</p>
        <h1 className="flex items-center gap-0.5 text-xs text-muted-foreground [&>svg]:size-3 [&>svg]:stroke-2">
          {glyph}
          <span className="truncate">{topic ? `${title} · ${topic}` : title}</span>
        </h1>
      </div>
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

interface PlaceHeading {
  readonly glyph: ReactNode;
  readonly title: string;
  readonly topic?: string | undefined;
}

function usePlaceHeading(): PlaceHeading {
  const { formatMessage } = useAppIntl();
  const { channel, view } = useCommunityPage();
  if (view !== 'channel') {
    const { icon: Icon, ...title } = PANE_HEADINGS[view];
    return { glyph: <Icon aria-hidden />, title: formatMessage(FEED_PANES.has(view) ? MESSAGES.feed : title) };
  }
  if (channel?.idHex === MAIN_CHANNEL_ID) {
    return { glyph: <MessageSquare aria-hidden />, title: formatMessage(MESSAGES.chat), topic: channel.topic };
  }
  return {
    glyph: <ChannelGlyph isPrivate={channel?.isPrivate} view={channel?.view} />,
    title: channel?.name ?? '…',
    topic: channel?.topic,
  };
}
