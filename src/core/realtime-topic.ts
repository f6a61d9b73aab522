// Where all who run one copy of a mini-app exchange data at once: 32 bytes, written in Base32.
import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes, randomBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { base32Encode } from './base32.ts';

export const isRealtimeTopicId = (text: string): boolean => /^[A-Z2-7]{52}$/.test(text);

/** For an app that is sent: another one each time. `app` is its address or the name of its file. */
export const webxdcRealtimeTopic = (app: string, pubkey = ''): string =>
  topicOf(utf8ToBytes(`webxdc-realtime-v1:${app}:${pubkey}:`), randomBytes(16));

/** For an app whose message names no topic: the same for all who have the message. */
export const webxdcUrlRealtimeTopic = (url: string, messageId: string): string =>
  topicOf(utf8ToBytes(`webxdc-url-realtime-v1:${cutWebxdcUrl(url)}:${messageId}`));

const topicOf = (...parts: readonly Uint8Array[]): string => base32Encode(sha256(concatBytes(...parts)));

/** Without what follows the name of the file. */
const cutWebxdcUrl = (url: string): string => /^.+\.xdc(?=[?#\s]|$)/is.exec(url)?.[0] ?? url;
