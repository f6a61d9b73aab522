import { beforeEach, expect, test, vi } from 'vitest';
import { hexToBytes } from '@noble/hashes/utils.js';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { encryptAttachmentFile } from '#src/core/media/attachment-crypto.ts';
import { paintPicture } from '#src/core/media/painted-picture.fixture.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { idOf, personOf, rowOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { communityStore, toUnsignedEvent } from '#src/community/sync/store/community-store.ts';
import { EmbedBudget, fetchEmbeddedAsset } from './fetch-embedded-asset.ts';
import type { HistoryExportFile } from './history-export-file.ts';
import { type HistoryExportRequest, type HistoryExportState, startHistoryExport } from './start-history-export.ts';

const ATTACK = `"'></title></style></pre><script>top.hacked = 1</script><img src=x onerror="top.hacked = 2">`;
const communityIdHex = idOf('community') as string as CommunityId;
const channel = { idHex: idOf('channel') as string as ChannelId, name: ATTACK, isPrivate: false } as CommunityChannel;
const community = {
  id: hexToBytes(communityIdHex),
  idHex: communityIdHex,
  root: new Uint8Array(32),
  rootEpoch: 0n,
  heldRoots: [],
  privateChannels: [],
} as unknown as Community;
const media = { servers: [], mediaPolicy: { proxy: '' } };

/** The files on the media server, by URL. */
const files = new Map<string, BodyInit>();
beforeEach(async () => {
  await communityStore(communityIdHex).remove([{}]);
  const answer = async (url: string) => new Response(files.get(url), { status: files.has(url) ? 200 : 404 });
  vi.stubGlobal('fetch', vi.fn(answer));
  return () => {
    files.clear();
    vi.unstubAllGlobals();
  };
});

const write = (...rows: Parameters<typeof rowOf>[]) =>
  Promise.all(
    rows.map(([id, author, { tags = [], ...more } = {}]) => {
      const row = rowOf(id, author, { ...more, tags: [['channel', channel.idHex], ...tags] });
      return communityStore(communityIdHex).event(toUnsignedEvent(row));
    }),
  );

/** The tag by which the sender describes the file. */
async function upload(url: string, file: File, stored?: BodyInit): Promise<string[]> {
  const { file: sealed, key, nonce, originalHash } = await encryptAttachmentFile(file);
  files.set(url, stored ?? sealed);
  const opened = [`decryption-key ${key}`, `decryption-nonce ${nonce}`, `ox ${originalHash}`];
  return ['imeta', `url ${url}`, `m ${file.type}`, `name ${file.name}`, 'encryption-algorithm aes-gcm', ...opened];
}

const request = (icon?: EncryptedImageRef): HistoryExportRequest => ({
  channels: [channel],
  community,
  embedsMedia: true,
  media,
  nostr: { query: async () => [] },
  state: controlStateWith({ ownerHex: personOf('owner'), metadata: { name: ATTACK, relays: [], icon } }),
  viewer: personOf('me'),
});

const exported = (icon?: EncryptedImageRef) =>
  new Promise<HistoryExportFile>((resolve, reject) => {
    startHistoryExport(request(icon), (state) => {
      if (state.status === 'ready') resolve(state.file);
      if (state.status === 'failed') reject(state.error);
    });
  });

async function open({ content }: HistoryExportFile): Promise<Document> {
  const frame = document.createElement('iframe');
  frame.style.cssText = 'width: 900px; height: 600px';
  const isLoaded = new Promise((resolve) => frame.addEventListener('load', resolve));
  frame.src = URL.createObjectURL(content);
  document.body.append(frame);
  await isLoaded;
  return frame.contentDocument!;
}

test('an exported page runs no code from messages, and shows their pictures and files', async () => {
  const metadata = { name: ATTACK, picture: `https://media.example/a");}*{display:none}</style>` };
  const profile = { id: idOf('profile'), pubkey: personOf('eve'), created_at: 1, kind: 0, tags: [] };
  await (await getEventStore()).event({ ...profile, content: JSON.stringify(metadata) });
  const picture = new File([await paintPicture(40, 30)], 'boat.png', { type: 'image/png' });
  const page = new File([`<script>top.hacked = 3</script>`], `${ATTACK}.html`, { type: 'text/html' });
  await write(
    [ATTACK, 'eve'],
    ['link', 'eve', { content: `https://a.example/"onclick="top.hacked=4 javascript:top.hacked=5` }],
    ['reaction', 'bob', { kind: 7, on: ATTACK, content: '🦭' }],
    ['gone soon', 'eve', { tags: [['expiration', '9999999999']] }],
    [
      'links',
      'eve',
      {
        tags: [
          ['imeta', `url data:text/html,${ATTACK}`],
          ['imeta', 'url javascript:top.hacked=6'],
        ],
      },
    ],
    [
      'files',
      'eve',
      {
        tags: [
          await upload('https://media.example/picture', picture),
          await upload('https://media.example/page', page),
          await upload('https://media.example/broken', picture, 'something else'),
        ],
      },
    ],
  );
  const { file: sealed, key, nonce, originalHash: hash } = await encryptAttachmentFile(picture);
  files.set('https://media.example/icon', sealed);
  const file = await exported({ url: 'https://media.example/icon', key, nonce, hash });
  expect(file).toMatchObject({ channelCount: 1, messageCount: 4 });
  const shown = await open(file);

  const texts = Array.from(shown.querySelectorAll('.content'), ({ textContent }) => textContent);
  expect(texts).toContain(ATTACK);
  expect(shown.querySelector('.pane.active .author')?.textContent).toBe(ATTACK);
  expect(shown.querySelector('.reaction')?.textContent).toBe('🦭 1');
  const [boat] = shown.querySelectorAll<HTMLImageElement>('img.attachment');
  boat?.scrollIntoView();
  await vi.waitFor(() => expect(boat?.naturalWidth).toBe(40));
  expect(shown.querySelector<HTMLImageElement>('.community img')?.naturalWidth).toBe(40);
  const saved = shown.querySelector<HTMLAnchorElement>('a[download]')!;
  expect([saved.protocol, saved.href.split(';')[0]]).toEqual(['data:', 'data:application/octet-stream']);
  expect(shown.querySelectorAll('.failed')).toHaveLength(1);

  const elements = [...shown.querySelectorAll('*')];
  const addresses = elements
    .flatMap((element) => [element.getAttribute('href') ?? element.getAttribute('src') ?? []])
    .flat();
  expect(addresses.filter((address) => !/^https?:/.test(address))).toHaveLength(3);
  expect(elements.filter(({ attributes }) => [...attributes].some(({ name }) => name.startsWith('on')))).toEqual([]);
  expect([shown.scripts.length, shown.styleSheets.length]).toEqual([1, 2]);
  shown.querySelector<HTMLElement>('[data-view=json]')!.click();
  const json = shown.querySelector<HTMLElement>('.view.active')!;
  expect(JSON.parse(json.textContent)).toMatchObject({ communityName: ATTACK, channels: [{ name: ATTACK }] });
  expect(json.textContent).not.toContain('base64');
  // Even an injected script element doesn't run.
  const slipped = shown.createElement('script');
  slipped.textContent = 'top.hacked = 7';
  shown.body.append(slipped);
  expect((top as unknown as { hacked?: number }).hacked).toBeUndefined();
});

test('a file in several messages is embedded once and shown in all of them', async () => {
  const url = 'https://media.example/picture';
  const picture = await upload(url, new File([await paintPicture(40, 30)], 'boat.png', { type: 'image/png' }));
  const notes = await upload('https://media.example/notes', new File(['ahoy'], 'notes.txt'));
  const tags = [picture, notes];
  await write(['first', 'eve', { tags }], ['again', 'bob', { tags }], ['once more', 'eve', { tags }]);
  const file = await exported();
  const shown = await open(file);
  const boats = [...shown.querySelectorAll<HTMLImageElement>('img.attachment')];
  await vi.waitFor(() => expect(boats.map(({ naturalWidth }) => naturalWidth)).toEqual([40, 40, 40]));
  const links = Array.from(shown.querySelectorAll<HTMLAnchorElement>('a[download]'), ({ href }) => href);
  expect(links).toEqual(Array(3).fill(`data:application/octet-stream;base64,${btoa('ahoy')}`));
  expect((await file.content.text()).match(/"data:/g)).toHaveLength(2);
  expect(vi.mocked(fetch).mock.calls.filter(([address]) => address === url)).toHaveLength(1);
});

test('files use up the size budget in their order, whichever is downloaded first', async () => {
  const sizes = [6, 6, 3, 2];
  const budget = new EmbedBudget(10);
  vi.stubGlobal('fetch', async (url: string) => {
    const size = Number(new URL(url).searchParams.get('size'));
    await new Promise((resolve) => setTimeout(resolve, size * 10));
    return new Response(new Uint8Array(size));
  });
  const assets = await Promise.all(
    sizes.map((size) =>
      fetchEmbeddedAsset({ url: `https://media.example/?size=${size}` }, budget, media, new AbortController().signal),
    ),
  );
  expect(assets.map(({ dataUri }) => dataUri !== undefined)).toEqual([true, false, true, false]);
  expect(budget.left).toBe(1);
});

test('a cancelled export reports no more states and aborts its downloads', async () => {
  const signals: AbortSignal[] = [];
  vi.stubGlobal('fetch', (_: string, { signal }: { signal: AbortSignal }) => {
    signals.push(signal);
    return new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  });
  await write(['a picture', 'ann', { tags: [['imeta', 'url https://media.example/slow', 'm image/png']] }]);
  const states: HistoryExportState[] = [];
  const cancel = startHistoryExport(request(), (state) => states.push(state));
  await vi.waitFor(() => expect(signals).toHaveLength(1), 5_000);
  cancel();
  const { length } = states;
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect([signals.every(({ aborted }) => aborted), states.length]).toEqual([true, length]);
});
