'use no memo';

import { useAppContext } from '#src/core/config/app-context.ts';
import { topicSubscriptionOf, withSubscriptions } from '#src/core/config/topic-subscriptions.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';

/** The topics that the user follows, on all devices. */
export function useTopicSubscriptions() {
  const followed = useSetting('topicSubscriptions');
  const { updateConfig } = useAppContext();
  return {
    isSubscribed: (topicId: ChannelId): boolean => followed.includes(topicSubscriptionOf(topicId)),
    setSubscribed: (topicId: ChannelId, on: boolean): void =>
      updateConfig((config) => withSubscriptions(config, [topicId], on)),
  };
}
