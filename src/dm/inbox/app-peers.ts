// The addresses of other participants' mini-apps, as announced in private conversations. They are only valid for a
// short time, so they aren't stored.
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { Listeners } from '#src/core/listeners.ts';
import { isPeerAddress, type PeerAdvert, type SentPeerAdvert } from '#src/core/realtime-peers.ts';
import { isRealtimeTopicId } from '#src/core/realtime-topic.ts';
import { tagValue, type Tags } from '#src/core/nostr/tags.ts';
import { joinPeerKey } from '../conversation-key.ts';
import type { Dm17RumorRow, DmConversationKey } from '../types.ts';

const MAX_PLACES = 256;
const MAX_ADVERTS = 100;
const CAME = 'peer-advertisement';
const LEFT = 'peer-left';
const NONE: readonly SentPeerAdvert[] = [];

/** By conversation and topic. */
const places = new BoundedMap<string, readonly SentPeerAdvert[]>(MAX_PLACES);
const changes = new Listeners();
const placeOf = (conversation: DmConversationKey, topic: string) => `${conversation}:${topic}`;

/** The newest announcements of a topic, in the order of arrival. Returns the same array until one is added. */
export const appPeersOf = (conversation: DmConversationKey, topic: string): readonly SentPeerAdvert[] =>
  places.get(placeOf(conversation, topic)) ?? NONE;

export const subscribeAppPeers = (listener: () => void): Release => changes.subscribe(listener);

export function takeAppPeer({ author, content, createdAt, peers, tags }: Dm17RumorRow): void {
  const advert = parseDmPeerAdvert(content, tags);
  if (!advert) return;
  registerExitReset('peers of mini-apps', () => places.clear());
  const place = placeOf(joinPeerKey(peers), advert.topic);
  const known = places.get(place) ?? NONE;
  places.renew(place, [...known, { author, advert, ms: createdAt * 1000 }].slice(-MAX_ADVERTS));
  changes.notify();
}

/** Content and tags of the announcement. The tags for the participants are appended to these. */
export const dmPeerAdvert = ({ address, topic }: PeerAdvert) => ({
  content: address === undefined ? LEFT : CAME,
  tags: [
    ['d', 'zemlor-webxdc-peer'],
    ['webxdc-topic', topic],
    ...(address === undefined ? [] : [['webxdc-node-addr', address]]),
  ],
});

function parseDmPeerAdvert(content: string, tags: Tags): PeerAdvert | undefined {
  const topic = tagValue(tags, 'webxdc-topic') ?? '';
  const address = tagValue(tags, 'webxdc-node-addr');
  if (!isRealtimeTopicId(topic)) return undefined;
  if (content === LEFT) return { topic };
  return content === CAME && isPeerAddress(address) ? { topic, address } : undefined;
}
