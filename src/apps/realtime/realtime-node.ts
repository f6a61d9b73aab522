// Data that copies of an app send each other at once travel between devices, over a module that a build may have or lack.
// This one lacks it: apps then go on by the updates of their state.

/** Takes part in any number of topics. Keys are 64 hex digits, addresses JSON that only nodes understand. */
export interface RealtimeNode {
  publicKeyHex(): string;
  nodeAddrJson(): string;
  /** `onEvent` hears what happens among the nodes, such as "neighbor up" when another one is there. */
  join(
    topic: Uint8Array,
    bootstrap: readonly string[],
    onMessage: (bytes: Uint8Array) => void,
    onEvent: (event: string) => void,
  ): Promise<void>;
  addPeer(topic: Uint8Array, addressJson: string): Promise<void>;
  send(topic: Uint8Array, bytes: Uint8Array): Promise<void>;
  leave(topic: Uint8Array): void;
}

type OpenNode = () => Promise<RealtimeNode>;

let openNode: OpenNode | undefined;
let node: Promise<RealtimeNode | undefined> | undefined;

/** A build that has the module calls this when it starts. */
export function provideRealtimeNode(open: OpenNode | undefined): void {
  openNode = open;
  node = undefined;
}

export const hasRealtimeNode = (): boolean => openNode !== undefined;

/** The one of this page; nothing when it can't be had now. Whoever asks later has another try. */
export function loadRealtimeNode(): Promise<RealtimeNode | undefined> {
  node ??= openOrTell();
  return node;
}

async function openOrTell(): Promise<RealtimeNode | undefined> {
  try {
    if (openNode) return await openNode();
  } catch (error) {
    console.warn('[webxdc] no data between devices, so apps go on without it:', error);
  }
  node = undefined;
  return undefined;
}
