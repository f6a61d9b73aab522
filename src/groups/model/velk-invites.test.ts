import { createHash } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { verifyEvent, type Event } from 'nostr-tools/pure';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { parseVelkInviteLink } from '#src/chat/render/text/links/velk-invite-link.ts';
import { buildVelkInviteLink, claimVelkInvite, fetchVelkJoinPolicy } from './velk-invites.ts';

const signer = new SecretKeySigner(new Uint8Array(32).fill(1));
const POLICY = { version: '3', terms_markdown: 'Be kind.', age_attestation_required: true };
let server: Server;
let origin: string;

/** A workspace that requires accepting its terms and verifies who claims an invite. */
beforeAll(async () => {
  const respond = async (request: IncomingMessage, response: ServerResponse) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const body = Buffer.concat(chunks).toString();
    const answer = (status: number, content: object) => response.writeHead(status).end(JSON.stringify(content));
    if (request.url === '/api/join-policy') return answer(200, { policy: POLICY });
    const { code, policy_version, age_confirmed, policy_receipt } = JSON.parse(body) as Record<string, unknown>;
    if (request.url === '/api/invites/accept-policy') {
      return answer(policy_version === '3' && age_confirmed ? 200 : 400, { receipt: `receipt for ${String(code)}` });
    }
    const login = (request.headers.authorization ?? '').replace(/^Nostr /, '');
    const event = JSON.parse(Buffer.from(login, 'base64').toString()) as Event;
    const isSigned = verifyEvent(event) && event.kind === 27_235;
    const tags = [
      ['u', `${origin}/api/invites/claim`],
      ['method', 'POST'],
      ['payload', createHash('sha256').update(body).digest('hex')],
    ];
    if (!isSigned || JSON.stringify(event.tags) !== JSON.stringify(tags)) return answer(401, {});
    return policy_receipt === 'receipt for abc' ? answer(200, {}) : answer(403, { error: 'Accept the terms first.' });
  };
  server = createServer((request, response) => void respond(request, response));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());

test('claimVelkInvite resolves once the terms are accepted, and otherwise rejects with a reason', async () => {
  const policy = await fetchVelkJoinPolicy(origin);
  const invite = { code: 'abc', origin };
  await claimVelkInvite(signer, invite, { policy, ageConfirmed: true });
  await expect(claimVelkInvite(signer, invite, { policy })).rejects.toThrow('rejected the policy acceptance');
  await expect(claimVelkInvite(signer, invite)).rejects.toThrow('Accept the terms first.');
});

test.each(['wss://shed.example', 'ws://localhost:5170'])(
  'parseVelkInviteLink reads a link that was built for %s',
  (relayUrl) => {
    const link = buildVelkInviteLink('https://app.example/', relayUrl, 'all hands/2');
    expect(parseVelkInviteLink(link)).toMatchObject({ relayUrl, code: 'all hands/2' });
  },
);
