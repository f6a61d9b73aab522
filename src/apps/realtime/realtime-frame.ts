// The format of messages between nodes: the app's bytes, a sequence number, and the node's key.
import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { base32Decode, base32Encode } from '#src/core/base32.ts';

const KEY_BYTES = 32;
const FOOT_BYTES = KEY_BYTES + 4;

export interface RealtimeFrame {
  readonly payload: Uint8Array;
  readonly seq: number;
  /** The node's key in hex. */
  readonly sender: string;
}

export function encodeRealtimeFrame(payload: Uint8Array, seq: number, key: Uint8Array): Uint8Array {
  if (key.length !== KEY_BYTES) throw new Error('sender key must be 32 bytes');
  const number = new Uint8Array(4);
  new DataView(number.buffer).setUint32(0, seq, true);
  return concatBytes(payload, number, key);
}

export function decodeRealtimeFrame(bytes: Uint8Array): RealtimeFrame | undefined {
  const end = bytes.length - FOOT_BYTES;
  if (end < 0) return undefined;
  const seq = new DataView(bytes.buffer, bytes.byteOffset).getUint32(end, true);
  return { payload: bytes.slice(0, end), seq, sender: bytesToHex(bytes.subarray(-KEY_BYTES)) };
}

/** The address of a node as announced in a conversation. */
export const encodeNodeAddress = (json: string): string => base32Encode(utf8ToBytes(json));

/** Undefined unless it is JSON in UTF-8. */
export function decodeNodeAddress(address: string): string | undefined {
  try {
    const json = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(base32Decode(address));
    JSON.parse(json);
    return json;
  } catch {
    return undefined;
  }
}
