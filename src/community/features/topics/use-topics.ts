import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { topicChannelsOf, topicDisplayName, topicPathText, type TopicRow } from './topic-rows.ts';

const CHAT = { id: 'ostrel.chat', defaultMessage: 'Chat' };
const UNKNOWN = '…';

export interface Topics {
  /** Without the main chat, which holds no topics. */
  readonly topics: readonly TopicRow[];
  /** All under which messages can stand, the main chat first. */
  readonly places: readonly TopicRow[];
  readonly nameOf: (id: ChannelId) => string;
  /** With the topics above it. */
  readonly pathOf: (id: ChannelId) => string;
}

/** The topics of the page's community, as the reader calls them. */
export function useTopics(): Topics {
  const { formatMessage, locale } = useAppIntl();
  const { channels } = useCommunityPage();
  const topics = topicChannelsOf(channels);
  const main = channels.find(({ idHex }) => idHex === MAIN_CHANNEL_ID);
  const places = main ? [{ id: main.idHex, name: formatMessage(CHAT), channel: main }, ...topics] : topics;
  const find = (id: ChannelId) => places.find((place) => place.id === id);
  return {
    topics,
    places,
    nameOf: (id) => {
      const place = find(id);
      return place ? topicDisplayName(place, locale) : UNKNOWN;
    },
    pathOf: (id) => {
      const place = find(id);
      return place ? topicPathText(place, places, locale) : UNKNOWN;
    },
  };
}
