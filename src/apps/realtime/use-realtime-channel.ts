import { useEffect, useEffectEvent, useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import { activeRealtimePeers, type PeerAdvert, type SentPeerAdvert } from '#src/core/realtime-peers.ts';
import type { MiniAppSync } from '../types.ts';
import { RealtimeChannel } from './realtime-channel.ts';

interface RealtimeOptions {
  /** Undefined while direct connections aren't possible. */
  readonly topic: string | undefined;
  readonly self: string | undefined;
  /** The addresses announced in the conversation; undefined until they are loaded. */
  readonly adverts: readonly SentPeerAdvert[] | undefined;
  /** How many peers may be connecting at the same time. */
  readonly maxAdding: number;
  readonly announce: (advert: PeerAdvert) => void;
}

/** Direct data between devices, for conversations whose relays don't forward it. */
export function useRealtimeChannel({
  adverts,
  announce,
  maxAdding,
  self,
  topic,
}: RealtimeOptions): Required<Pick<MiniAppSync, 'onRealtime' | 'realtimeReady' | 'sendRealtime'>> {
  const [{ channel, members }] = useState(() => {
    const channel = new RealtimeChannel(maxAdding);
    const { gate, onMessage, send } = channel;
    const members = { onRealtime: onMessage, sendRealtime: send, realtimeReady: () => gate.whenReady() };
    return { channel, members };
  });
  const notify = useEffectEvent(announce);
  useEffect(() => {
    channel.gate.set({ disabled: !topic });
    return topic ? channel.join(topic, (address) => notify({ topic, address })) : undefined;
  }, [channel, topic]);
  useEffect(() => {
    const peers = adverts && topic ? activeRealtimePeers(adverts, topic, self, nowMs()) : [];
    channel.gate.set({ peersLoaded: adverts !== undefined, peers: peers.length });
    channel.meet(peers);
  }, [channel, adverts, topic, self]);
  return members;
}
