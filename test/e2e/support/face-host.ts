import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { makeCertificate } from '../../network/certificate.ts';
import { drawPortrait } from '../../network/portrait.ts';
import type { TestRelay } from '../../network/relay.ts';
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { channelStream, writeMessages } from './written-messages.ts';

const WEEK_MS = 604_800_000;

/** A host for members' pictures that notes whose were requested. Close it after the browser. */
export async function startFaceHost() {
  const asked = new Set<string>();
  const server = createServer(makeCertificate('faces.example'), ({ headers: { host = '' } }, response) => {
    const [name = ''] = host.split('.');
    asked.add(name);
    response.writeHead(200, { 'Content-Type': 'image/png', 'Access-Control-Allow-Origin': '*' });
    response.end(drawPortrait(memberNamed(name as MemberName).pubkey));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    asked,
    /** For the browser. */
    args: [`--host-resolver-rules=MAP *.faces.example 127.0.0.1:${port}`, '--ignore-certificate-errors'],
    close: () => void server.close(),
  };
}

/**
 * Gives these members a picture on that host. Alice only follows Bob, and Greta is the only one who has ever written in
 * the main chat.
 */
export async function showFaces(relays: readonly TestRelay[], ...names: readonly MemberName[]): Promise<void> {
  const now = { created_at: Math.floor(Date.now() / 1_000) };
  const events: NostrEvent[] = names.map((name) => {
    const content = JSON.stringify({ name, picture: `https://${name}.faces.example/` });
    return memberNamed(name).sign({ ...now, kind: 0, tags: [], content });
  });
  events.push(memberNamed('alice').sign({ ...now, kind: 3, tags: [['p', memberNamed('bob').pubkey]], content: '' }));
  events.push(...(await writeMessages('chat', [{ text: 'Old times', ms: Date.now() - WEEK_MS }], 'greta')));
  const { pk } = channelStream('chat');
  for (const relay of relays) {
    const others = relay.events.filter(({ pubkey }) => pubkey !== pk);
    relay.clear();
    relay.add(...others, ...events);
  }
}
