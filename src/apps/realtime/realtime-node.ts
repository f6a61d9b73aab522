// Apps can exchange real-time data directly between devices, through a module that isn't part of every build. This one
// lacks it, so apps use state updates instead.

/** Can join any number of topics. Keys are 64 hex digits, addresses are JSON that only nodes interpret. */
export interface RealtimeNode {
  publicKeyHex(): string;
  nodeAddrJson(): string;
  /** `onEvent` is notified about other nodes, such as "neighbor up" when one has connected. */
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

/** Builds with the module call this when they start. */
export function provideRealtimeNode(open: OpenNode | undefined): void {
  openNode = open;
  node = undefined;
}

export const hasRealtimeNode = (): boolean => openNode !== undefined;

/** The node of this page; undefined if it can't be opened now. Later calls try again. */
export function loadRealtimeNode(): Promise<RealtimeNode | undefined> {
  node ??= openOrToast();
  return node;
}

async function openOrToast(): Promise<RealtimeNode | undefined> {
  try {
    if (openNode) return await openNode();
  } catch (error) {
    console.warn('[webxdc] no data between devices, so apps go on without it:', error);
  }
  node = undefined;
  return undefined;
}
