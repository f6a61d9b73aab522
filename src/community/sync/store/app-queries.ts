import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { APP_STATE_KIND } from '#src/community/protocol/kinds.ts';
import type { Epoch } from '#src/community/protocol/types.ts';
import type { ChannelRumor } from './community-store.ts';
import { queryChannelEvents, queryChannelRumors, toChannelRows } from './query-channel-rumors.ts';
import { queryCounted } from './query-counted.ts';
import { newestSecs } from './channel-queries.ts';

const MAX_APP_RUMORS = 2000;

const MAX_APP_STATES = 1000;

/** Returns what mini-apps have sent in the channel under this key. */
export const queryChannelAppRumors = (
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  epoch: Epoch,
  options?: QueryOptions,
): Promise<ChannelRumor[]> => {
  const filter = { kinds: [APP_STATE_KIND], '#epoch': [String(epoch)], limit: MAX_APP_RUMORS };
  return queryChannelRumors(communityIdHex, channelIdHex, [filter], options);
};

/**
 * Returns what one session of a mini-app has sent, newest first. Rumors that don't count never displace others, however
 * many there are.
 */
export async function queryChannelAppState(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  sessionId: string,
  { counts = () => true, signal }: QueryOptions & { readonly counts?: (row: ChannelRumor) => boolean } = {},
): Promise<ChannelRumor[]> {
  const filter = { kinds: [APP_STATE_KIND], '#i': [sessionId] };
  const states = await queryCounted(
    (part) => queryChannelEvents(communityIdHex, channelIdHex, [{ ...filter, ...part }], { signal }),
    (event) => toChannelRows([event], channelIdHex).some(counts),
    { limit: MAX_APP_STATES, until: newestSecs() },
  );
  return toChannelRows(states, channelIdHex);
}
