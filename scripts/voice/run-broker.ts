import { createServer } from 'node:http';
import { answerVoiceRequests } from './voice-broker.ts';

const HELP = `npm run voice lets people into calls on a LiveKit media server. It takes from the environment:

VOICE_ORIGIN        where browsers find it, such as https://voice.example
VOICE_PORT          on which it listens for the web server before it; 8089 unless set
LIVEKIT_URL         where browsers find the media server, such as wss://media.example
LIVEKIT_API_KEY     a key of the media server
LIVEKIT_API_SECRET  and its secret`;

export function runBroker(env: Readonly<Record<string, string | undefined>>): void {
  const port = Number(env.VOICE_PORT || 8089);
  const origin = originOf(env.VOICE_ORIGIN, /^https:$/);
  // Browsers refuse unencrypted connections from a page served over https.
  const mediaUrl = originOf(env.LIVEKIT_URL, /^wss:$/) && env.LIVEKIT_URL;
  const { LIVEKIT_API_KEY: key, LIVEKIT_API_SECRET: secret } = env;
  if (!origin || !mediaUrl || !key || !secret) throw new Error(HELP);
  createServer(answerVoiceRequests({ key, mediaUrl, origin, secret })).listen(port, '127.0.0.1', () => {
    console.log(`${origin} lets people into calls on ${mediaUrl}. It listens on port ${port} of this machine.`);
  });
}

function originOf(address = '', protocol: RegExp): string | undefined {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  return url && protocol.test(url.protocol) ? `${url.protocol}//${url.host}` : undefined;
}
