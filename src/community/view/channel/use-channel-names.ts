import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { channelNameIn } from '#src/community/sync/channels/local-name.ts';

/** Returns a function that names channels in the reader's language. */
export function useChannelNames(): (channel: CommunityChannel) => string {
  const { locale } = useAppIntl();
  return (channel) => channelNameIn(channel, locale);
}
