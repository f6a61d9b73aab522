import { useEffect, useEffectEvent, useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import { activeRealtimePeers, type PeerAdvert, type SentPeerAdvert } from '#src/core/realtime-peers.ts';
import type { MiniAppSync } from '../types.ts';
import { RealtimeChannel } from './realtime-channel.ts';

interface RealtimeOptions {
  /** Nothing while there is no way to the others. */
  readonly topic: string | undefined;
  readonly self: string | undefined;
  /** What the conversation says of where people are; nothing before it has been read. */
  readonly adverts: readonly SentPeerAdvert[] | undefined;
  /** How many of the others are called at a time. */
  readonly maxAdding: number;
  readonly announce: (advert: PeerAdvert) => void;
}

/** Data between devices, for the conversations whose relays don't pass them on. */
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
  const tell = useEffectEvent(announce);
  useEffect(() => {
    channel.gate.set({ disabled: !topic });
    return topic ? channel.join(topic, (address) => tell({ topic, address })) : undefined;
  }, [channel, topic]);
  useEffect(() => {
    const peers = adverts && topic ? activeRealtimePeers(adverts, topic, self, nowMs()) : [];
    channel.gate.set({ peersLoaded: adverts !== undefined, peers: peers.length });
    channel.meet(peers);
  }, [channel, adverts, topic, self]);
  return members;
}
