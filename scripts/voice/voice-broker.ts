// Lets people into calls on a media server (LiveKit). It knows no members: each call has a key, and whoever signs with it
// gets a token for that call's room.
import { createHmac, randomBytes } from 'node:crypto';
import type { RequestListener } from 'node:http';
import { verifyEvent } from 'nostr-tools/pure';
import type { NostrEvent } from '#src/core/contracts/events.ts';

export interface MediaServerAccess {
  /** The media server's own. */
  readonly key: string;
  readonly secret: string;
}

export interface VoiceBrokerOptions extends MediaServerAccess {
  /** Where browsers find the broker. */
  readonly origin: string;
  /** Where browsers find the media server. */
  readonly mediaUrl: string;
}

const PATH = '/.well-known/tavrine/av';
const TOKEN_SECS = 600;
/** Clocks differ. */
const MAX_AGE_SECS = 60;

export function answerVoiceRequests({ mediaUrl, origin, ...access }: VoiceBrokerOptions): RequestListener {
  /** By the id of a proof that has let somebody in, when it expires. */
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
    // A star would leave this one out.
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

/** Brokers that share a media server have rooms of their own there. */
export const roomName = (origin: string, room: string): string => `${origin}/${room}`;

export function signRoomToken(access: MediaServerAccess, room: string, identity: string): string {
  const video = { room, roomJoin: true, canPublish: true, canSubscribe: true, canPublishData: true };
  return signToken(access, { sub: identity, nbf: nowSecs() - MAX_AGE_SECS, video });
}

/** A token of the media server (JWT) with these claims. */
export function signToken({ key, secret }: MediaServerAccess, claims: object): string {
  const parts = [
    { alg: 'HS256', typ: 'JWT' },
    { iss: key, exp: nowSecs() + TOKEN_SECS, ...claims },
  ];
  const text = parts.map((part) => Buffer.from(JSON.stringify(part)).toString('base64url')).join('.');
  return `${text}.${createHmac('sha256', secret).update(text).digest('base64url')}`;
}

/** An event that was signed for this one request (NIP-98). */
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
