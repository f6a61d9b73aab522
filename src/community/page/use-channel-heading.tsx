'use no memo';

import { MessageCircle } from 'lucide-react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import type { ChatHeaderTitleProps } from '#src/chat/timeline/panels/header/chat-header-title.tsx';
import { channelTopicIn } from '#src/community/sync/channels/local-name.ts';
import { useChannelNames } from '#src/community/view/channel/use-channel-names.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const TopicGlyph = lazyPart(
  'page',
  async () => (await import('#src/community/features/topics/topic-icon.tsx')).TopicGlyph,
);

const NONE = { id: 'tavrinePage.gone.heading', defaultMessage: 'No channel' };
/** How long a newly created channel may take to arrive. */
const ARRIVES_WITHIN_MS = 1_000;

/** The name and topic of the open channel. */
export function useChannelHeading(): Pick<ChatHeaderTitleProps, 'glyph' | 'topic'> & { readonly title: string } {
  const { formatMessage, locale } = useAppIntl();
  const nameOf = useChannelNames();
  const { channel, control } = useCommunityPage();
  const isGone = useDelayedFlag(control !== undefined && !channel, ARRIVES_WITHIN_MS);
  if (!channel) {
    return { glyph: (size) => <ChannelGlyph className={size} />, title: isGone ? formatMessage(NONE) : '…' };
  }
  const [title, topic] = [nameOf(channel), channelTopicIn(channel, locale)];
  if (channel.idHex === MAIN_CHANNEL_ID) {
    return { glyph: (size) => <MessageCircle aria-hidden className={size} />, title, topic };
  }
  return {
    glyph: (size) => (
      <LaterPart place={<ChannelGlyph isPrivate={channel.isPrivate} view={channel.view} className={size} />}>
        <TopicGlyph channel={channel} className={size} />
      </LaterPart>
    ),
    title,
    topic,
  };
}
