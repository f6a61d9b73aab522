// A voice broker issues tokens for calls on a media server (LiveKit). It doesn't know who is a member: each call has a
// key, and everyone who signs a request with it gets a token for the call's room.
import { createHmac, randomBytes } from 'node:crypto';
import type { RequestListener } from 'node:http';
import { verifyEvent } from 'nostr-tools/pure';
import type { NostrEvent } from '#src/core/contracts/events.ts';

export interface MediaServerAccess {
  /** The media server's API key. */
  readonly key: string;
  readonly secret: string;
}

export interface VoiceBrokerOptions extends MediaServerAccess {
  /** The broker's origin, as browsers see it. */
  readonly origin: string;
  /** The media server's URL for browsers. */
  readonly mediaUrl: string;
}

const PATH = '/.well-known/tavrine/av';
const TOKEN_SECS = 600;
/** Proofs may also be dated this far ahead, because clocks differ. */
const MAX_AGE_SECS = 60;

export function answerVoiceRequests({ mediaUrl, origin, ...access }: VoiceBrokerOptions): RequestListener {
  /** By event id, when each accepted proof expires, in Unix seconds. Each proof is valid only once. */
  const used = new Map<string, number>();
  const isFirstUse = ({ created_at: createdAt, id }: NostrEvent): boolean => {
    for (const [known, expirySecs] of used) {
      if (expirySecs >= nowSecs()) break;
      used.delete(known);
    }
    if (used.has(id)) return false;
    used.set(id, createdAt + MAX_AGE_SECS);
    return true;
  };
  return ({ headers, method, url = '/' }, response) => {
    response.setHeader('Access-Control-Allow-Origin', '*');
    // The wildcard "*" doesn't include this header.
    response.setHeader('Access-Control-Allow-Headers', 'Authorization');
    if (method === 'OPTIONS' || url === PATH) return void response.writeHead(204).end();
    if (!url.startsWith(`${PATH}/`)) return void response.writeHead(404).end();
    const room = url.slice(PATH.length + 1);
    const proof = openProof(headers.authorization, 'Tavrine', origin + url);
    if (proof?.pubkey !== room || !isFirstUse(proof)) return void response.writeHead(401).end();
    const identity = randomBytes(8).toString('hex');
    const token = signRoomToken(access, roomName(origin, room), identity);
    response.setHeader('Content-Type', 'application/json').end(JSON.stringify({ token, url: mediaUrl, identity }));
  };
}

/** The room's name on the media server. Contains the origin, so that several brokers can share one server. */
export const roomName = (origin: string, room: string): string => `${origin}/${room}`;

export function signRoomToken(access: MediaServerAccess, room: string, identity: string): string {
  const video = { room, roomJoin: true, canPublish: true, canSubscribe: true, canPublishData: true };
  return signToken(access, { sub: identity, nbf: nowSecs() - MAX_AGE_SECS, video });
}

/** Creates an access token for the media server (JWT). */
export function signToken({ key, secret }: MediaServerAccess, claims: object): string {
  const parts = [
    { alg: 'HS256', typ: 'JWT' },
    { iss: key, exp: nowSecs() + TOKEN_SECS, ...claims },
  ];
  const text = parts.map((part) => Buffer.from(JSON.stringify(part)).toString('base64url')).join('.');
  return `${text}.${createHmac('sha256', secret).update(text).digest('base64url')}`;
}

/** The event in the header if it is a valid, recent signature of this request (NIP-98). */
export function openProof(
  header: string | undefined,
  scheme: string,
  url: string,
  method = 'GET',
): NostrEvent | undefined {
  const [name, text = ''] = header?.split(' ') ?? [];
  if (name !== scheme) return undefined;
  try {
    const event = JSON.parse(Buffer.from(text, 'base64').toString()) as NostrEvent;
    const valueOf = (tag: string) => event.tags.find(([first]) => first === tag)?.[1];
    const isFresh = Math.abs(event.created_at - nowSecs()) <= MAX_AGE_SECS;
    const isMeant = event.kind === 27_235 && valueOf('u') === url && valueOf('method') === method;
    return isFresh && isMeant && verifyEvent(event) ? event : undefined;
  } catch {
    return undefined;
  }
}

const nowSecs = (): number => Math.floor(Date.now() / 1_000);
