// Calls: a media server that other people wrote, and two brokers that let members in. Without the server there are none.
import { createHmac, randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { verifyEvent } from 'nostr-tools/pure';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { findOnPath } from '../on-path.ts';
import { type RealServer, startServer } from '../real-servers.ts';

const MEDIA_SERVER = 'livekit-server';
export const HOW_TO_CALL = `Calls need ${MEDIA_SERVER} 1.9 on the PATH: https://github.com/livekit/livekit/releases`;

/** How a broker behaves. Tests change it while it runs; what is left out is as it should be. */
export interface VoiceBrokerScript {
  /** Whoever asks is cut off. */
  readonly dead?: boolean;
  /** Answers requests for a token with this status. */
  readonly refuse?: number;
  /** How long a token lets somebody in. */
  readonly tokenSecs?: number;
}

export interface VoiceBroker {
  readonly url: string;
  /** The rooms for which it has given tokens, in their order. */
  readonly rooms: readonly string[];
  /** Changes the behaviour; without an argument it behaves well again. */
  script(change?: VoiceBrokerScript): void;
  /** A token as for a member who has the room's key. */
  tokenFor(room: string, identity?: string): string;
  close(): Promise<void>;
}

export interface VoiceServers {
  /** Lets somebody into a room of the media server, whoever has asked for it. */
  tokenFor(room: string, identity: string): string;
  /** Who is in that room. */
  identitiesIn(room: string): Promise<readonly string[]>;
  /** In the order in which members ask them. Each has rooms of its own. */
  readonly brokers: readonly [VoiceBroker, VoiceBroker];
  readonly media: RealServer & { readonly url: string };
  close(): Promise<void>;
}

export interface VoicePorts {
  readonly brokers: readonly [number, number];
  /** Beside the one for its sockets. */
  readonly mediaStreams: number;
  readonly media: number;
}

/** Undefined on a machine without the media server. */
export async function startVoice(ports: VoicePorts): Promise<VoiceServers | undefined> {
  if (!findOnPath(MEDIA_SERVER)) return undefined;
  const [key, secret] = ['ostrel', randomBytes(32).toString('hex')];
  const config = {
    port: ports.media,
    log_level: 'warn',
    keys: { [key]: secret },
    rtc: {
      udp_port: ports.mediaStreams,
      tcp_port: ports.mediaStreams,
      use_external_ip: false,
      enable_loopback_candidate: true,
      interfaces: { includes: ['lo'] },
    },
  };
  const args = ['--bind', '127.0.0.1', '--node-ip', '127.0.0.1', '--config-body', JSON.stringify(config)];
  const server = await startServer(MEDIA_SERVER, () => ({ args }), ports.media);
  const url = `ws://localhost:${ports.media}`;
  const [first, second] = ports.brokers;
  const options = { key, secret, mediaUrl: url };
  const brokers = [await startVoiceBroker(first, options), await startVoiceBroker(second, options)] as const;
  return {
    brokers,
    media: { ...server, url },
    tokenFor: (room, identity) => signToken(options, room, identity),
    async identitiesIn(room) {
      const claims = { iss: key, exp: nowSecs() + TOKEN_SECS, video: { room, roomAdmin: true } };
      const response = await fetch(`http://localhost:${ports.media}/twirp/livekit.RoomService/ListParticipants`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${signJwt(claims, secret)}` },
        body: JSON.stringify({ room }),
      });
      const { participants = [] } = (await response.json()) as { participants?: readonly { identity: string }[] };
      return participants.map(({ identity }) => identity);
    },
    async close() {
      await Promise.all([server, ...brokers].map((each) => each.close()));
    },
  };
}

interface BrokerOptions {
  readonly key: string;
  readonly secret: string;
  readonly mediaUrl: string;
}

const COMMUNITY_ROOMS = '/.well-known/tavrine/av';
const TOKEN_SECS = 600;
/** Clocks differ. */
const MAX_AGE_SECS = 60;

async function startVoiceBroker(port: number, options: BrokerOptions): Promise<VoiceBroker> {
  const url = `http://localhost:${port}`;
  const rooms: string[] = [];
  const used = new Set<string>();
  let script: VoiceBrokerScript = {};

  const tokenFor = (room: string, identity = randomBytes(8).toString('hex')): string =>
    signToken(options, `${url}/${room}`, identity, script.tokenSecs);

  function answer({ headers, method, url: path = '/' }: IncomingMessage, response: ServerResponse): void {
    if (script.dead) return void response.destroy();
    response.setHeader('Access-Control-Allow-Origin', '*');
    // A star would leave this one out.
    response.setHeader('Access-Control-Allow-Headers', 'Authorization');
    if (method === 'OPTIONS' || path === COMMUNITY_ROOMS) return void response.writeHead(204).end();
    const [, place, room = ''] = /^(.+)\/([^/]+)$/.exec(path) ?? [];
    if (place !== COMMUNITY_ROOMS) return void response.writeHead(404).end();
    if (script.refuse) return void response.writeHead(script.refuse).end();
    const proof = openProof(headers.authorization, 'Tavrine', url + path);
    if (proof?.pubkey !== room || used.has(proof.id)) return void response.writeHead(401).end();
    used.add(proof.id);
    rooms.push(room);
    const identity = randomBytes(8).toString('hex');
    const token = { token: tokenFor(room, identity), url: options.mediaUrl, identity };
    response.setHeader('Content-Type', 'application/json').end(JSON.stringify(token));
  }

  const server = createServer(answer);
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve));
  return {
    url,
    rooms,
    script(change = {}) {
      script = change;
    },
    tokenFor,
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

const nowSecs = (): number => Math.floor(Date.now() / 1_000);

function signToken({ key, secret }: BrokerOptions, room: string, identity: string, secs = TOKEN_SECS): string {
  const video = { room, roomJoin: true, canPublish: true, canSubscribe: true, canPublishData: true };
  return signJwt({ iss: key, sub: identity, nbf: nowSecs() - 60, exp: nowSecs() + secs, video }, secret);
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
    const isFresh = Math.abs(event.created_at - Date.now() / 1_000) < MAX_AGE_SECS;
    const isMeant = event.kind === 27_235 && valueOf('u') === url && valueOf('method') === method;
    return isFresh && isMeant && verifyEvent(event) ? event : undefined;
  } catch {
    return undefined;
  }
}

function signJwt(claims: object, secret: string): string {
  const [header, body] = [{ alg: 'HS256', typ: 'JWT' }, claims].map((part) =>
    Buffer.from(JSON.stringify(part)).toString('base64url'),
  );
  const signature = createHmac('sha256', secret).update(`${header}.${body}`).digest('base64url');
  return `${header}.${body}.${signature}`;
}
