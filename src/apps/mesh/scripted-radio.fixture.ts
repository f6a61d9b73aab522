// For tests: radios that receive each other through a shared `Air`. The function also runs inside a page, so it can't
// use anything from outside.

interface Packet {
  readonly kind: 'hello' | 'bye' | 'message';
  readonly from: string;
  readonly nickname: string;
  /** Set by a new device, so that the others introduce themselves. */
  readonly isNew?: boolean;
  readonly to?: string;
  readonly id?: string;
  readonly content?: string;
}

/** A `BroadcastChannel`, or what does the same between pages. */
export interface Air {
  postMessage(packet: Packet): void;
  onmessage: ((event: { readonly data: Packet }) => void) | null;
}

export function scriptedRadio(peerID: string, air: Air, emit: (eventName: string, data: unknown) => void) {
  /** Radios remember their last name. */
  let nickname = 'Former name';
  let isOn = false;
  const near = new Map<string, string>();
  const emitPeers = () => emit('peers', { peers: Array.from(near, ([id, name]) => ({ peerID: id, nickname: name })) });
  const say = (packet: Omit<Packet, 'from' | 'nickname'>) => {
    if (isOn) air.postMessage({ ...packet, from: peerID, nickname });
  };
  air.onmessage = ({ data: { content, from, id, isNew, kind, nickname: sender, to } }) => {
    if (!isOn || from === peerID) return;
    if (kind === 'message') {
      if (to && to !== peerID) return;
      emit('message', { id, sender, content, timestamp: 0, senderPeerID: from, isPrivate: to !== undefined });
      return;
    }
    if (kind === 'bye') near.delete(from);
    else near.set(from, sender);
    emitPeers();
    if (isNew) say({ kind: 'hello' });
  };
  return {
    isAvailable: async () => ({ available: true }),
    async setNickname(options: { readonly nickname: string }) {
      nickname = options.nickname;
      say({ kind: 'hello' });
    },
    async start() {
      isOn = true;
      say({ kind: 'hello', isNew: true });
      return { peerID };
    },
    async stop() {
      say({ kind: 'bye' });
      isOn = false;
    },
    getPeers: async () => ({ peers: Array.from(near, ([id, name]) => ({ peerID: id, nickname: name })) }),
    async sendMessage({ content }: { readonly content: string }) {
      say({ kind: 'message', id: crypto.randomUUID(), content });
    },
    async sendPrivateMessage(message: {
      readonly content: string;
      readonly peerID: string;
      readonly messageID: string;
    }) {
      say({ kind: 'message', id: message.messageID, content: message.content, to: message.peerID });
    },
  };
}
