import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { topicChannelsOf, topicDisplayName, topicPathText, type TopicRow } from './topic-rows.ts';

const CHAT = { id: 'ostrel.chat', defaultMessage: 'Chat' };
const UNKNOWN = '…';

export interface Topics {
  /** Without the main chat, which has no subtopics. */
  readonly topics: readonly TopicRow[];
  /** All topics to which messages can be moved, main chat first. */
  readonly places: readonly TopicRow[];
  readonly nameOf: (id: ChannelId) => string;
  /** The topic's name, preceded by those of its parents. */
  readonly pathOf: (id: ChannelId) => string;
}

/** The topics of the open community, in the reader's language. */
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
