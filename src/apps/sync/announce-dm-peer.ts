import type { Pubkey } from '#src/core/contracts/ids.ts';
import { publishToRelaySet } from '#src/core/publish/publish-to-relay-set.ts';
import type { PeerAdvert } from '#src/core/realtime-peers.ts';
import { dmPeerAdvert } from '#src/dm/inbox/app-peers.ts';
import { giftWrapSeal, sealRumor } from '#src/dm/protocol/gift-wrap.ts';
import { APP_PEER_KIND } from '#src/dm/protocol/kinds.ts';
import { buildDmRumor } from '#src/dm/protocol/rumor.ts';
import { dm17PeerTags } from '#src/dm/protocol/rumor-tags.ts';
import type { DmDelivery } from '#src/dm/send/types.ts';

const TIMEOUT_MS = 8_000;

/**
 * Sends this device's address to the other participants of a conversation. It is only valid for a short time, so
 * nothing is stored.
 */
export async function announceDmPeer(
  delivery: DmDelivery,
  peers: readonly Pubkey[],
  advert: PeerAdvert,
): Promise<void> {
  const { inboxRelaysOf, ownRelays, pool, self, signer } = delivery;
  const { content, tags } = dmPeerAdvert(advert);
  const rumor = buildDmRumor({
    kind: APP_PEER_KIND,
    content,
    tags: [...tags, ...dm17PeerTags(peers)],
    pubkey: self,
  });
  const sendTo = async (reader: Pubkey) => {
    const wrap = await giftWrapSeal(await sealRumor(rumor, reader, signer), reader);
    await publishToRelaySet(pool, wrap, [...((await inboxRelaysOf(reader)) ?? []), ...ownRelays], TIMEOUT_MS);
  };
  await Promise.allSettled(peers.filter((peer) => peer !== self).map(sendTo));
}
