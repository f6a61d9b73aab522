/*
 * Starts a fresh media server on a free port before each test and checks its answers to real HTTP
 * requests. `authorization` signs an event for one action on the shared ten-byte file, and
 * `upload` sends that event together with the bytes. Its `changes` argument replaces single tags,
 * so a test can spoil one condition while the others still hold. Files and refusals live in the
 * server instance, so nothing carries over from one test to the next.
 */
import { createHash } from 'node:crypto';
import { hexToBytes } from '@noble/hashes/utils.js';
import { finalizeEvent, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startMediaServer, type MediaServer } from './media-server.ts';

const ALICE = hexToBytes('a'.repeat(64));
const BOB = hexToBytes('b'.repeat(64));
const FILE = Buffer.from('0123456789');
const HASH = createHash('sha256').update(FILE).digest('hex');
/**
 * Read once when the module loads, so the 60 seconds of validity in `authorization` count from
 * that moment and not from each call.
 */
const NOW = Math.floor(Date.now() / 1000);

let server: MediaServer;
beforeEach(async () => {
  server = await startMediaServer();
});
afterEach(() => server.close());

function authorization(secret: Uint8Array, action: string, changes: Record<string, string> = {}): string {
  // The spread comes last, so an entry in `changes` replaces the default tag of the same name, and
  // a new name such as `server` adds a tag. The entries are already pairs of name and value, the
  // shape that event tags need.
  const tags = Object.entries({ t: action, x: HASH, expiration: String(NOW + 60), ...changes });
  const event = finalizeEvent({ kind: 24_242, content: action, created_at: NOW, tags }, secret);
  return `Nostr ${Buffer.from(JSON.stringify(event)).toString('base64url')}`;
}

const upload = (secret: Uint8Array, changes?: Record<string, string>) =>
  fetch(`${server.url}/upload`, {
    method: 'PUT',
    body: FILE,
    headers: { authorization: authorization(secret, 'upload', changes), 'content-type': 'image/png' },
  });

const list = async (secret: Uint8Array) =>
  (await (await fetch(`${server.url}/list/${getPublicKey(secret)}`)).json()) as unknown[];

test('a file is available until its last owner deletes it', async () => {
  const descriptor = (await (await upload(ALICE)).json()) as { url: string };
  expect(descriptor).toMatchObject({ url: `${server.url}/${HASH}.png`, sha256: HASH, size: 10, type: 'image/png' });
  await upload(BOB);
  const remove = (secret: Uint8Array) =>
    fetch(descriptor.url, { method: 'DELETE', headers: { authorization: authorization(secret, 'delete') } });
  expect((await remove(ALICE)).status).toBe(204);
  // Bob still owns the file, so it exists and the answer is 403. It would be 404 if Alice's first
  // deletion had removed it.
  expect((await remove(ALICE)).status).toBe(403);
  expect([await list(ALICE), await list(BOB)]).toEqual([[], [expect.objectContaining({ sha256: HASH })]]);
  const file = await fetch(descriptor.url);
  expect([file.headers.get('content-type'), await file.text()]).toEqual(['image/png', '0123456789']);
  await remove(BOB);
  expect((await fetch(descriptor.url)).status).toBe(404);
});

test('another server can mirror a file', async () => {
  const url = server.put(FILE, 'image/png', getPublicKey(ALICE));
  const other = await startMediaServer();
  try {
    const mirror = (headers: Record<string, string>) =>
      fetch(`${other.url}/mirror`, { method: 'PUT', body: JSON.stringify({ url }), headers });
    // The address in the body is valid, so only the absent header can cause the 401.
    expect((await mirror({})).status).toBe(401);
    expect(await (await mirror({ authorization: authorization(BOB, 'upload') })).json()).toMatchObject({
      url: `${other.url}/${HASH}.png`,
    });
  } finally {
    // `afterEach` closes only `server`, so this second one must be closed here even if an
    // expectation fails.
    await other.close();
  }
});

test.each<[string, Record<string, string>]>([
  ['another action', { t: 'delete' }],
  ['another file', { x: '0'.repeat(64) }],
  ['another server', { server: 'elsewhere.example' }],
  ['an expired time', { expiration: String(NOW - 1) }],
])('an authorization for %s is rejected', async (_, changes) => {
  const response = await upload(ALICE, changes);
  expect([response.status, response.headers.get('x-reason')]).toEqual([401, expect.stringContaining('authorization')]);
});

test.each([
  ['bytes=2-4', 206, '234', 'bytes 2-4/10'],
  ['bytes=7-', 206, '789', 'bytes 7-9/10'],
  ['bytes=-2', 206, '89', 'bytes 8-9/10'],
  ['bytes=5-99', 206, '56789', 'bytes 5-9/10'],
  ['bytes=10-', 416, '', 'bytes */10'],
])('a request for the range %s returns %i and "%s"', async (range, status, text, contentRange) => {
  // The file has ten bytes, so its last index is 9: `bytes=5-99` is cut to 5-9, while `bytes=10-`
  // starts behind the end and gets 416.
  const response = await fetch(server.put(FILE, 'video/mp4', ''), { headers: { range } });
  expect([response.status, await response.text(), response.headers.get('content-range')]).toEqual([
    status,
    text,
    contentRange,
  ]);
});

test('refuseUploads rejects both the preflight request and the upload', async () => {
  server.refuseUploads({ status: 413, reason: 'too big' });
  const asked = await fetch(`${server.url}/upload`, { method: 'HEAD' });
  // An answer to HEAD has no body, so the reason can only be read from the header.
  expect([asked.status, asked.headers.get('x-reason'), (await upload(ALICE)).status]).toEqual([413, 'too big', 413]);
  server.refuseUploads();
  expect((await upload(ALICE)).status).toBe(200);
});
