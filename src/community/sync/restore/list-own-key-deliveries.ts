// Lists the channel keys that this account has sent to individual members. Until those members are online, relays have
// the only copy.
import { tagValue } from '#src/core/nostr/tags.ts';
import { REKEY_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { accessStreamOf, deliveryScopesOf } from '../rekey/read-access-deliveries.ts';
import { communityStore, toPlainRumor } from '../store/community-store.ts';
import { type OwnRumor, ownRumorOf } from './own-rumor.ts';
import type { ListedRumors, RestoreContext } from './types.ts';

const MOST = 25;

export async function listOwnKeyDeliveries(context: RestoreContext): Promise<ListedRumors<OwnRumor>> {
  const { community, control, me } = context;
  const channels = buildCommunityChannelList(community, control).map(({ idHex }) => idHex);
  const channelOf = new Map(
    channels.flatMap((idHex) => deliveryScopesOf(idHex).map((scope) => [scope as string, idHex] as const)),
  );
  const filter = { kinds: [REKEY_KIND], authors: [me], since: rootSince(community), limit: MOST };
  const delivered = (await communityStore(community.idHex).query([filter])).flatMap((event) => {
    const channelId = channelOf.get(tagValue(event.tags, 'scope')?.toLowerCase() ?? '');
    return channelId && tagValue(event.tags, 'delivery') !== undefined ? { row: toPlainRumor(event), channelId } : [];
  });
  const owed = await Promise.all(
    delivered.map(({ channelId, row }) => ownRumorOf(context, row, accessStreamOf(community, channelId))),
  );
  return { owed, hasMore: false };
}

/** Each root has a new address for them. */
const rootSince = ({ heldRoots, rootEpoch }: Community): number =>
  heldRoots.find(({ epoch }) => epoch === rootEpoch - 1n)?.retiredAt ?? 0;
