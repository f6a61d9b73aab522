// For calls: a third-party media server, and two brokers that issue its tokens. Without the server, there are no calls.
import { randomBytes } from 'node:crypto';
import { createServer } from 'node:http';
import {
  answerVoiceRequests,
  type MediaServerAccess,
  roomName,
  signRoomToken,
  signToken,
} from '../../scripts/voice/voice-broker.ts';
import { findOnPath } from '../on-path.ts';
import { type RealServer, startServer } from '../real-servers.ts';

const MEDIA_SERVER = 'livekit-server';
export const HOW_TO_CALL = `Calls need ${MEDIA_SERVER} 1.9 on the PATH: https://github.com/livekit/livekit/releases`;

export interface VoiceBroker {
  readonly url: string;
  /** The rooms for which it has issued tokens, in this order. */
  readonly rooms: readonly string[];
  /** A dead broker closes connections without an answer. Call it without an argument to make the broker work again. */
  script(change?: { readonly dead: boolean }): void;
  /** A token as for a member who has the room's key. */
  tokenFor(room: string, identity?: string): string;
  close(): Promise<void>;
}

export interface VoiceServers {
  /** A token for a room of the media server, without any checks. */
  tokenFor(room: string, identity: string): string;
  /** The identities of the room's participants. */
  identitiesIn(room: string): Promise<readonly string[]>;
  /** In the order in which clients ask them. Each has its own rooms. */
  readonly brokers: readonly [VoiceBroker, VoiceBroker];
  readonly media: RealServer & { readonly url: string };
  close(): Promise<void>;
}

export interface VoicePorts {
  readonly brokers: readonly [number, number];
  /** The port for the media streams. `media` is the one for the server's sockets. */
  readonly mediaStreams: number;
  readonly media: number;
}

/** Resolves to undefined if this machine has no media server. */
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
  const access = { key, secret };
  const brokers = [await startVoiceBroker(first, access, url), await startVoiceBroker(second, access, url)] as const;
  return {
    brokers,
    media: { ...server, url },
    tokenFor: (room, identity) => signRoomToken(access, room, identity),
    async identitiesIn(room) {
      const token = signToken(access, { video: { room, roomAdmin: true } });
      const response = await fetch(`http://localhost:${ports.media}/twirp/livekit.RoomService/ListParticipants`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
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

async function startVoiceBroker(port: number, access: MediaServerAccess, mediaUrl: string): Promise<VoiceBroker> {
  const url = `http://localhost:${port}`;
  const rooms: string[] = [];
  let isDead = false;
  const answer = answerVoiceRequests({ ...access, mediaUrl, origin: url });
  const server = createServer((request, response) => {
    if (isDead) return void response.destroy();
    answer(request, response);
    if (response.statusCode === 200) rooms.push(request.url?.split('/').at(-1) ?? '');
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(port, '127.0.0.1', resolve));
  return {
    url,
    rooms,
    script: ({ dead } = { dead: false }) => {
      isDead = dead;
    },
    tokenFor: (room, identity = randomBytes(8).toString('hex')) => signRoomToken(access, roomName(url, room), identity),
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
