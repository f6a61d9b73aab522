// The topic in which all instances of one mini-app exchange data in real time: 32 bytes in Base32.
import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes, randomBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { base32Encode } from './base32.ts';

export const isRealtimeTopicId = (text: string): boolean => /^[A-Z2-7]{52}$/.test(text);

/** A new topic for an app that is being sent. `app` is its URL or file name. */
export const webxdcRealtimeTopic = (app: string, pubkey = ''): string =>
  topicOf(utf8ToBytes(`webxdc-realtime-v1:${app}:${pubkey}:`), randomBytes(16));

/** The topic of an app whose message names none: equal for everyone who has the message. */
export const webxdcUrlRealtimeTopic = (url: string, messageId: string): string =>
  topicOf(utf8ToBytes(`webxdc-url-realtime-v1:${cutWebxdcUrl(url)}:${messageId}`));

const topicOf = (...parts: readonly Uint8Array[]): string => base32Encode(sha256(concatBytes(...parts)));

/** Removes everything after the file name. */
const cutWebxdcUrl = (url: string): string => /^.+\.xdc(?=[?#\s]|$)/is.exec(url)?.[0] ?? url;
