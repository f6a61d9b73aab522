import { hexToBytes } from '@noble/hashes/utils.js';
import { sleep } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { Listeners } from '#src/core/listeners.ts';
import { base32Decode } from '#src/core/base32.ts';
import { decodeNodeAddress, decodeRealtimeFrame, encodeNodeAddress, encodeRealtimeFrame } from './realtime-frame.ts';
import { loadRealtimeNode, type RealtimeNode } from './realtime-node.ts';
import { RealtimeReadyGate } from './ready-gate.ts';

const RETRY_MS = 10_000;
const TOPIC_BYTES = 32;

interface Joined {
  readonly node: RealtimeNode;
  readonly topic: Uint8Array;
}

/** Announces this device's address in the conversation. Without an address, announces that it has left. */
export type AnnounceNode = (address?: string) => void;

/** A direct connection to the others who run the same session of an app, without a relay in between. */
export class RealtimeChannel {
  readonly gate = new RealtimeReadyGate();
  readonly #messages = new Listeners<[bytes: Uint8Array]>();
  readonly #maxAdding: number;
  #joined: Joined | undefined;
  /**
   * Nodes are shared. The number identifies the latest `join`, so that an earlier one which ends late doesn't leave the
   * topic.
   */
  #starts = 0;
  #sent = 0;
  #adding = 0;
  #peers: readonly string[] = [];
  readonly #tried = new Set<string>();

  /** `maxAdding`: how many peers may be connecting at the same time. */
  constructor(maxAdding: number) {
    this.#maxAdding = maxAdding;
  }

  readonly onMessage = (listener: (bytes: Uint8Array) => void): Release => this.#messages.subscribe(listener);

  /** Data is dropped until this device has joined. */
  readonly send = (bytes: Uint8Array): void => {
    if (!this.#joined) return;
    const { node, topic } = this.#joined;
    this.#sent = (this.#sent + 1) >>> 0;
    node.send(topic, encodeRealtimeFrame(bytes, this.#sent, hexToBytes(node.publicKeyHex()))).catch(() => {}); // The next one may get through.
  };

  /** Retries until released. */
  join(topicId: string, announce: AnnounceNode): Release {
    const topic = base32Decode(topicId);
    if (topic?.length !== TOPIC_BYTES) return () => {};
    const end = new AbortController();
    void this.#keepJoining(topic, announce, ++this.#starts, end.signal);
    return () => {
      end.abort();
      const joined = this.#joined;
      this.#joined = undefined;
      this.gate.set({ joined: false, neighbor: false });
      if (!joined) return;
      announce();
      leave(joined);
      this.#tried.clear();
    };
  }

  /** Connects to the current addresses of the others. Each is tried once, and again only after it has failed. */
  meet(peers: readonly string[]): void {
    this.#peers = peers;
    if (!this.#joined) return;
    const { node, topic } = this.#joined;
    for (const address of peers) {
      if (this.#adding >= this.#maxAdding) return;
      if (this.#tried.has(address)) continue;
      this.#tried.add(address);
      const json = decodeNodeAddress(address);
      if (json === undefined) continue;
      this.#adding++;
      node
        .addPeer(topic, json)
        .catch(() => this.#tried.delete(address))
        .finally(() => this.#adding--);
    }
  }

  async #keepJoining(topic: Uint8Array, announce: AnnounceNode, start: number, signal: AbortSignal): Promise<void> {
    while (!signal.aborted) {
      try {
        const node = await loadRealtimeNode();
        if (signal.aborted) return;
        if (!node) throw new Error('Realtime transport is unavailable');
        const address = encodeNodeAddress(node.nodeAddrJson());
        await node.join(
          topic,
          [],
          (bytes) => !signal.aborted && this.#take(bytes, node),
          (event) => !signal.aborted && this.#hear(event),
        );
        if (signal.aborted) {
          if (start === this.#starts) leave({ node, topic });
          return;
        }
        this.#joined = { node, topic };
        this.gate.set({ joined: true, failed: false });
        announce(address);
        this.meet(this.#peers);
        return;
      } catch (error) {
        if (signal.aborted) return;
        console.warn('[webxdc] Unable to connect multiplayer; retrying in 10 seconds', error);
        this.gate.set({ failed: true });
        await sleep(RETRY_MS, signal);
      }
    }
  }

  #take(bytes: Uint8Array, node: RealtimeNode): void {
    const frame = decodeRealtimeFrame(bytes);
    if (frame && frame.sender !== node.publicKeyHex()) this.#messages.notify(frame.payload);
  }

  #hear(event: string): void {
    syncLog('apps', `webxdc gossip: ${event}`);
    if (event.startsWith('neighbor up')) this.gate.set({ neighbor: true });
  }
}

function leave({ node, topic }: Joined): void {
  try {
    node.leave(topic);
  } catch {
    // The node has already left.
  }
}
