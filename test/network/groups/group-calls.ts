// Calls in a relay's groups: lets members into the rooms of a media server, and publishes who is there.
import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { openProof } from '../../../scripts/voice/voice-broker.ts';
import type { VoiceServers } from '../voice.ts';
import type { GroupRules } from './group-rules.ts';

const PLACE = '/.well-known/nip29/livekit';
const POLL_MS = 1_000;
/** How many checks a room may stay empty, because members need a moment to join after getting a token. */
const PATIENCE_POLLS = 20;

export interface GroupCalls {
  /** Answers an HTTP request. Returns false if the path isn't about calls. */
  answer(request: IncomingMessage, response: ServerResponse): boolean;
  close(): void;
}

/** `url` is the relay's URL with the scheme `http`. */
export function startGroupCalls(rules: GroupRules, url: string, voice: VoiceServers): GroupCalls {
  /** How many more checks each room may stay empty. */
  const rooms = new Map<string, number>();
  const roomOf = (id: string) => `${url} ${id}`;

  async function poll(): Promise<void> {
    for (const [id, pollsLeft] of rooms) {
      const identities = await voice.identitiesIn(roomOf(id));
      const callers = [...new Set(identities.map((identity) => identity.slice(0, 64)))];
      rules.change(id, { callers });
      if (callers.length > 0) rooms.set(id, PATIENCE_POLLS);
      else if (pollsLeft > 0) rooms.set(id, pollsLeft - 1);
      else rooms.delete(id);
    }
  }
  // If a check fails, the next one makes up for it.
  const timer = setInterval(() => void poll().catch(() => {}), POLL_MS);

  return {
    answer({ headers, url: path = '/' }, response) {
      if (path === PLACE) {
        response.writeHead(204).end();
        return true;
      }
      if (!path.startsWith(`${PLACE}/`)) return false;
      const id = decodeURIComponent(path.slice(PLACE.length + 1));
      const group = rules.groups.get(id);
      const pubkey = openProof(headers.authorization, 'Nostr', url + path)?.pubkey;
      if (!pubkey || !group || !rules.isInside(group, pubkey)) {
        response.writeHead(pubkey ? 403 : 401).end();
        return true;
      }
      const identity = `${pubkey}:${randomBytes(8).toString('hex')}`;
      rooms.set(id, PATIENCE_POLLS);
      response.setHeader('Content-Type', 'application/json');
      response.end(JSON.stringify({ token: voice.tokenFor(roomOf(id), identity), url: voice.media.url, identity }));
      return true;
    },
    close: () => clearInterval(timer),
  };
}
