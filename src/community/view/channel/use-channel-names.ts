import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { channelNameIn } from './local-name.ts';

/** What the reader calls channels. */
export function useChannelNames(): (channel: CommunityChannel) => string {
  const { locale } = useAppIntl();
  return (channel) => channelNameIn(channel, locale);
}
