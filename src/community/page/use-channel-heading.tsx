'use no memo';

import { MessageCircle } from 'lucide-react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import type { ChatHeaderTitleProps } from '#src/chat/timeline/panels/header/chat-header-title.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const CHAT = { id: 'ostrel.chat', defaultMessage: 'Chat' };

/** What the open channel is called and is for. */
export function useChannelHeading(): Pick<ChatHeaderTitleProps, 'glyph' | 'title' | 'topic'> {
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
