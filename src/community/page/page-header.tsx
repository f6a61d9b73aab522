'use no memo';

import { MessageCircle } from 'lucide-react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/seldom-part.tsx';
import { SyncStatusIndicator } from '#src/shell/ui/sync-status-indicator.tsx';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { ChatHeaderBack } from '#src/chat/timeline/panels/header/chat-header-back.tsx';
import { ChatHeaderTitle, type ChatHeaderTitleProps } from '#src/chat/timeline/panels/header/chat-header-title.tsx';
import { ChannelAvatar, ChatHeaderActions, ChatHeaderBar } from '#src/chat/timeline/room/chat-header.tsx';
import { useSyncActivities } from '#src/chat/timeline/room/use-sync-activities.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';

const CHAT = { id: 'ostrel.chat', defaultMessage: 'Chat' };
export const PaneTitle = lazyPart('page', async () => (await import('./panes/pane-title.tsx')).PaneTitle);

const PageMenu = lazyPart('page', async () => (await import('./panes/page-menu.tsx')).PageMenu);

export interface PageHeaderProps {
  /** Uncovers the channel list on phones. */
  readonly onBack: () => void;
}

/** Where the reader is. Beside the channel list that is the channel, elsewhere the community with the channel below. */
export function PageHeader({ onBack }: PageHeaderProps) {
  const { channel, name, view } = useCommunityPage();
  const swipes = useSwipeRailLayout();
  const heading = useChannelHeading();
  const place = { avatar: <ChannelAvatar src="/logo.svg" name={name} />, context: name || '…' };
  return (
    <ChatHeaderBar>
      {swipes && <ChatHeaderBack onClick={onBack} />}
      {view === 'channel' ? (
        <ChatHeaderTitle {...place} {...heading} />
      ) : (
        <SeldomPart place={<ChatHeaderTitle {...place} glyph={() => null} title="…" />}>
          <PaneTitle {...place} pane={view} />
        </SeldomPart>
      )}
      <ChatHeaderActions>
        <SyncStatusIndicator
          activities={useSyncActivities()}
          priorityScope={channel && channelScope(channel.idHex)}
          className="touch:size-11"
        />
        <SeldomPart place={<span className="size-9 touch:size-11" />}>
          <PageMenu />
        </SeldomPart>
      </ChatHeaderActions>
    </ChatHeaderBar>
  );
}

function useChannelHeading(): Pick<ChatHeaderTitleProps, 'glyph' | 'title' | 'topic'> {
  const { formatMessage } = useAppIntl();
  const { channel } = useCommunityPage();
  if (channel?.idHex === MAIN_CHANNEL_ID) {
    return {
      glyph: (size) => <MessageCircle aria-hidden className={size} />,
      title: formatMessage(CHAT),
      topic: channel.topic,
    };
  }
  return {
    glyph: (size) => <ChannelGlyph isPrivate={channel?.isPrivate} view={channel?.view} className={size} />,
    title: channel?.name ?? '…',
    topic: channel?.topic,
  };
}
