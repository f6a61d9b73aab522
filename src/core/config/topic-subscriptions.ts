import type { ChannelId } from '../contracts/ids.ts';
import type { AppConfig } from './app-config.ts';
import { CONFIGURED_COMMUNITY_ID } from './build-config.ts';

export const topicSubscriptionOf = (topicId: ChannelId): string => `${CONFIGURED_COMMUNITY_ID}:${topicId}`;

export function withSubscriptions(config: AppConfig, topicIds: readonly ChannelId[], on: boolean): AppConfig {
  const keys = topicIds.map(topicSubscriptionOf);
  const others = config.topicSubscriptions.filter((key) => !keys.includes(key));
  return { ...config, topicSubscriptions: on ? [...others, ...keys] : others };
}
