import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { channelNameIn } from './local-name.ts';

const CHAT = { id: 'ostrel.chat', defaultMessage: 'Chat' };

/** What the reader calls channels. The main one has the program's name for it. */
export function useChannelNames(): (channel: CommunityChannel) => string {
  const { formatMessage, locale } = useAppIntl();
  return (channel) => (channel.idHex === MAIN_CHANNEL_ID ? formatMessage(CHAT) : channelNameIn(channel, locale));
}
