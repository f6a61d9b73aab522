import {
  either,
  flag,
  list,
  number,
  object,
  oneOf,
  optional,
  text,
  valueOf,
  type ShapeValue,
} from '#src/core/shapes.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

const MESSAGE = object({
  id: text,
  /** A name that the sender has chosen. */
  sender: text,
  content: text,
  /** Milliseconds. */
  timestamp: optional(number),
  senderPeerID: optional(either(text, oneOf(null))),
  isPrivate: optional(flag),
});
const PEER = object({ peerID: text, nickname: text });
const PEERS = object({ peers: list((peer: unknown) => valueOf(PEER, peer)) });

export type MeshMessage = ShapeValue<typeof MESSAGE>;
export type MeshPeer = ShapeValue<typeof PEER>;

export const parseMeshMessage = (data: unknown): MeshMessage | undefined => valueOf(MESSAGE, data);
/** Without malformed entries. */
export const parseMeshPeers = (data: unknown): readonly MeshPeer[] | undefined =>
  valueOf(PEERS, data)?.peers.filter((peer) => peer !== undefined);

/** The messages of people nearby. They are only kept in memory. */
export interface MeshRooms {
  /** The public messages, oldest first. */
  readonly messages: readonly TimelineMessage[];
  /** The private messages with each peer. */
  readonly directMessages: ReadonlyMap<string, readonly TimelineMessage[]>;
}

export const NOTHING_SAID: MeshRooms = { messages: [], directMessages: new Map() };

/** Limited, because anyone in range can write as long as the app runs. */
export const MAX_MESSAGES = 2_000;
const MAX_CONVERSATIONS = 200;

/**
 * Adds a message to the public ones, or to the conversation with a peer. Returns the same state if it is already known.
 */
export function withMeshMessage(
  rooms: MeshRooms,
  message: MeshMessage,
  peerID: string | null,
  nowMs: number,
): MeshRooms {
  const known = peerID === null ? rooms.messages : (rooms.directMessages.get(peerID) ?? []);
  if (known.some(({ id }) => id === message.id)) return rooms;
  const row = toRow(message, nowMs);
  const messages = [...known, row].toSorted((a, b) => a.created_at - b.created_at).slice(-MAX_MESSAGES);
  if (peerID === null) return { ...rooms, messages };
  const others = [...rooms.directMessages].filter(([other]) => other !== peerID);
  return { ...rooms, directMessages: new Map([...others.slice(1 - MAX_CONVERSATIONS), [peerID, messages]]) };
}

export const withoutMeshMessage = ({ directMessages, messages }: MeshRooms, id: string): MeshRooms => {
  const others = (rows: readonly TimelineMessage[]) => rows.filter((row) => row.id !== id);
  return {
    messages: others(messages),
    directMessages: new Map([...directMessages].map(([peerID, rows]) => [peerID, others(rows)])),
  };
};

function toRow({ content, id, sender, senderPeerID, timestamp }: MeshMessage, nowMs: number): TimelineMessage {
  return {
    id,
    pubkey: senderPeerID ?? sender,
    // A message with a future date would stay below all others.
    created_at: Math.floor(Math.min(timestamp || nowMs, nowMs) / 1000),
    kind: 9,
    tags: [['mesh_sender', sender]],
    content,
  };
}
