import 'fake-indexeddb/auto';
import { generateSecretKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { startMediaServer, type MediaFault, type MediaServer } from '../../../test/network/media-server.ts';
import { finishBlobUrl, readBlossomUploadReply } from './blossom-reply.ts';
import { copyToMediaServers } from './copy-to-media-servers.ts';
import { blossomErrorReason, preflightMediaServers, preflightRefusalText } from './refusals.ts';
import { owedCopiesOf } from './owed-copies.ts';
import { sendOwedCopies } from './send-owed-copies.ts';
import { uploadToBlossom, uploadTimeoutMs } from './upload-to-blossom.ts';

// The test servers run on this machine, whose addresses are normally blocked.
vi.mock(import('#src/core/urls/private-host.ts'), async (original) => ({
  ...(await original()),
  isPrivateHost: (url) => Boolean(url?.includes('//192.168.')),
}));

const signer = new SecretKeySigner(generateSecretKey());
const file = new File(['hello'], 'Note.TXT', { type: 'text/plain' });
let servers: [MediaServer, MediaServer];
const urls = () => servers.map(({ url }) => `${url}/`);

beforeEach(async () => {
  servers = [await startMediaServer(), await startMediaServer()];
});
afterEach(() => Promise.all(servers.map((server) => server.close())));

test('a file is uploaded to the preferred server and copied to the others', async () => {
  const [, preferred = ''] = urls();
  const tags = await uploadToBlossom(file, urls(), signer, { preferred });
  const all = new Map(tags);
  expect(all.get('url')).toMatch(new RegExp(`^${preferred}[0-9a-f]{64}\\.txt$`));
  expect(all.get('size')).toBe('5');
  expect(await (await fetch(all.get('url')!)).text()).toBe('hello');
  const hash = all.get('x')!;
  await expect.poll(async () => (await fetch(`${urls()[0]}${hash}`)).status).toBe(200);
});

test('an upload succeeds if one server accepts it, and otherwise rejects with the server’s reason', async () => {
  servers[0].refuseUploads({ status: 413, reason: 'Only small files' });
  const [first = ''] = urls();
  const tags = await uploadToBlossom(file, urls(), signer, { preferred: first });
  expect(tags[0]?.[1]).toContain(servers[1].url);
  expect(await preflightMediaServers(urls(), { size: 5 })).toBeUndefined();

  servers[1].refuseUploads({ status: 413, reason: '' });
  const error: unknown = await uploadToBlossom(file, urls(), signer, { preferred: first }).catch((each) => each);
  expect(blossomErrorReason(error)).toBe('Only small files');
  expect(reasonOr(error, 'Upload failed.')).toBe('Upload failed.');
  const refusal = await preflightMediaServers(urls(), { size: 5 });
  expect(refusal && preflightRefusalText(refusal)).toBe('Only small files');
});

test.each([503, 429])('a server that answers %i gets its copy once it accepts uploads again', async (status) => {
  servers[0].refuseUploads({ status, reason: 'Out for lunch' });
  const [away = '', preferred = ''] = urls();
  const hash = new Map(await uploadToBlossom(file, urls(), signer, { preferred })).get('x');
  const pubkey = await signer.getPublicKey();
  const isThere = async () => (await fetch(`${away}${hash}`)).ok;
  await expect.poll(() => owedCopiesOf(pubkey)).toMatchObject([{ hash, server: away }]);

  servers[0].refuseUploads();
  expect(await isThere()).toBe(false);
  vi.setSystemTime(Date.now() + 60_000);
  onTestFinished(() => void vi.useRealTimers());
  await sendOwedCopies(pubkey, urls());
  expect([await isThere(), owedCopiesOf(pubkey)]).toEqual([true, []]);
});

test.each<MediaFault>(['cuts uploads', 'stores another file'])(
  'the next server gets the upload if the first one %s',
  async (fault) => {
    servers[0].misbehave(fault);
    const [preferred = ''] = urls();
    const tags = await uploadToBlossom(file, urls(), signer, { preferred, mustStayAsItIs: true });
    expect(tags.filter(([key]) => key === 'url' || key === 'fallback')).toHaveLength(1);
    expect(await (await fetch(tags[0]![1])).text()).toBe('hello');
  },
);

test('an aborted upload rejects', async () => {
  const ending = new AbortController();
  const uploading = uploadToBlossom(file, urls(), signer, { signal: ending.signal });
  ending.abort();
  await expect(uploading).rejects.toThrow();
});

const HASH = 'ab'.repeat(32);
const reply = (fields: object) => new Response(JSON.stringify({ url: `https://a.example/${HASH}`, ...fields }));

test.each<[string, object, string[]]>([
  ['plain fields only', { sha256: HASH, size: 3, dim: 'wide', type: 'image/png' }, ['url', 'x', 'ox', 'size', 'm']],
  [
    'its own tags',
    {
      sha256: HASH,
      size: 3,
      nip94: [
        ['x', HASH],
        ['url', 'https://b.example/1'],
      ],
    },
    ['url', 'x'],
  ],
])('readBlossomUploadReply reads a reply with %s', async (_, fields, names) => {
  expect((await readBlossomUploadReply(reply(fields), HASH)).map(([name]) => name)).toEqual(names);
});

test('readBlossomUploadReply rejects a reply that describes no file', async () => {
  await expect(readBlossomUploadReply(reply({ size: '3' }), HASH)).rejects.toThrow();
  await expect(readBlossomUploadReply(new Response('<html>'), HASH)).rejects.toThrow('non-JSON');
});

test.each([
  [`https://https//a.example/${HASH}`, 'Photo.JPG', `https://a.example/${HASH}.jpg`],
  ['https://a.example/1.png', 'Photo.JPG', 'https://a.example/1.png'],
  ['https://a.example/1', '.hidden', 'https://a.example/1'],
  ['http://localhost:3000/1', 'Photo.JPG', 'https://media.example/1.jpg'],
])('finishBlobUrl turns %s for the file %s into %s', (url, name, finished) =>
  expect(finishBlobUrl([['url', url]], name, 'https://media.example/')).toEqual([['url', finished]]),
);

test('uploadTimeoutMs adds a second for each 50 KiB', () => {
  expect([0, 51_200].map(uploadTimeoutMs)).toEqual([30_000, 31_000]);
});

test('copyToMediaServers copies an image to the user’s own servers, but not from a private address', async () => {
  const [elsewhere, own] = servers;
  const options = { servers: [`${own.url}/`], signer, policy: { proxy: '' } };
  const url = elsewhere.put(new TextEncoder().encode('stars'), 'image/png', 'somebody');
  const copy = await copyToMediaServers(url, options);
  expect(copy.startsWith(own.url)).toBe(true);
  expect(await (await fetch(copy)).text()).toBe('stars');
  expect(await copyToMediaServers(copy, options)).toBe(copy);
  await expect(copyToMediaServers('http://192.168.1.5/1.png', options)).rejects.toThrow("can't be copied");
});
