'use no memo';

import { useAppContext } from '#src/core/config/app-context.ts';
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';

const keyOf = (topicId: ChannelId): string => `${CONFIGURED_COMMUNITY_ID}:${topicId}`;

/** Which topics the person follows, on all devices. */
export function useTopicSubscriptions() {
  const followed = useSetting('topicSubscriptions');
  const { updateConfig } = useAppContext();
  return {
    isSubscribed: (topicId: ChannelId): boolean => followed.includes(keyOf(topicId)),
    setSubscribed: (topicId: ChannelId, on: boolean): void =>
      updateConfig((config) => {
        const others = config.topicSubscriptions.filter((key) => key !== keyOf(topicId));
        return { ...config, topicSubscriptions: on ? [...others, keyOf(topicId)] : others };
      }),
  };
}
