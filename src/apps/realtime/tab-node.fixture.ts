// For tests: nodes that reach each other through a `BroadcastChannel`, once one of them knows the address of another.
import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import type { RealtimeNode } from './realtime-node.ts';

interface Parcel {
  readonly from: string;
  readonly to?: string;
  readonly topic: string;
  readonly bytes?: Uint8Array;
}

export function openTabNode(network: string): RealtimeNode & { close(): void } {
  const key = bytesToHex(randomBytes(32));
  const channel = new BroadcastChannel(network);
  const topics = new Map<string, { onMessage: (bytes: Uint8Array) => void; onEvent: (event: string) => void }>();
  const neighbors = new Set<string>();
  const greet = (topic: string, to: string) => channel.postMessage({ from: key, to, topic } satisfies Parcel);
  channel.addEventListener('message', ({ data }: MessageEvent<Parcel>) => {
    const { bytes, from, to, topic } = data;
    const joined = topics.get(topic);
    if (!joined || (to && to !== key)) return;
    const isNew = !neighbors.has(`${topic}:${from}`);
    if (to && isNew) {
      neighbors.add(`${topic}:${from}`);
      greet(topic, from);
      joined.onEvent(`neighbor up ${from}`);
    }
    if (bytes && !isNew) joined.onMessage(bytes);
  });
  return {
    publicKeyHex: () => key,
    nodeAddrJson: () => JSON.stringify({ node: key }),
    async join(topic, _, onMessage, onEvent) {
      topics.set(bytesToHex(topic), { onMessage, onEvent });
    },
    async addPeer(topic, address) {
      greet(bytesToHex(topic), (JSON.parse(address) as { node: string }).node);
    },
    async send(topic, bytes) {
      channel.postMessage({ from: key, topic: bytesToHex(topic), bytes } satisfies Parcel);
    },
    leave: (topic) => void topics.delete(bytesToHex(topic)),
    close: () => channel.close(),
  };
}
