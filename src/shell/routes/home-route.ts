import { CONFIGURED_COMMUNITY_ID, MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { buildRoutePath, type TavrineRoute } from './route-path.ts';

const inCommunity = (place: Pick<TavrineRoute, 'pane' | 'channelId'>): string =>
  CONFIGURED_COMMUNITY_ID ? buildRoutePath({ kind: 'tavrine', communityId: CONFIGURED_COMMUNITY_ID, ...place }) : '/dm';

/** The feed of this deployment's community, or direct messages if none is configured. */
export const HOME_ROUTE = inCommunity({ pane: 'all' });
export const MAIN_CHAT_ROUTE = inCommunity({ channelId: MAIN_CHANNEL_ID });
