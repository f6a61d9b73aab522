// Files that members send to each other by media servers that mustn't learn what they contain.
import type { Browser, Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, inject, test } from 'vitest';
import { decryptAttachment } from '#src/core/media/attachment-crypto.ts';
import { parseImetaTags, type ImetaInfo } from '#src/core/profiles/imeta.ts';
import {
  avifPhoto,
  box,
  element,
  exifData,
  join,
  jpegSegment,
  pngChunk,
  riffChunk,
  secret,
  secretsIn,
  TiffBuilder,
  tiffLong,
  tiffText,
  webpFile,
} from '#src/media/metadata/media-files.fixture.ts';
import { openBrowser } from '../support/open-browser.ts';
import { makeFilm } from '../support/make-film.ts';
import { startOwnRelays } from '../support/own-relays.ts';
import { member, pickFiles, signIn } from '../support/steps.ts';
import { storedEvents } from '../support/stored-events.ts';

/**
 * Sends files from Alice and examines what arrives with Bob and what the media server stores. Most
 * files are made on the spot, so the tests know what is hidden in them, and are then picked,
 * dropped, pasted or recorded. receivedFiles reads the message from Bob's device, downloads its
 * files and decrypts them, which lets a test compare contents without going by the screen. The two
 * tests about refused or stalled uploads run a network of their own, since they change how the
 * media server behaves. One browser serves the whole file.
 */
let browser: Browser;
beforeAll(async () => {
  // Chromium then plays a generated sound as the microphone and grants access without asking.
  const microphone = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'];
  browser = await openBrowser(...microphone);
});
afterAll(() => browser.close());
/** Pages of earlier tests would keep the machine busy. */
afterEach(async () => {
  await Promise.all(browser.contexts().map((context) => context.close()));
});

async function arrive(name: string): Promise<Page> {
  const page = await (await browser.newContext({ serviceWorkers: 'block' })).newPage();
  await signIn(page, member(name).nsec);
  return page;
}

const composerOf = (page: Page) => page.getByRole('textbox', { name: 'Message #Chat' });
const send = (page: Page) => page.getByRole('button', { name: 'Send message' }).click();
const trayOf = (page: Page) => page.getByRole('list', { name: 'Attachments' }).getByRole('listitem');
/** Waits until all uploads are finished. */
const uploaded = (page: Page, count: number) =>
  expect.poll(() => trayOf(page).and(page.locator(':not([aria-busy])')).count()).toBe(count);

/**
 * Plain ASCII, so that a search through the bytes of a file finds it.
 */
const PLACE = '52.5200N 13.4050E';

/** A photo such as a camera writes it, with the location in its metadata. */
async function takePhoto(page: Page, color: string, width = 640, height = 480): Promise<Buffer> {
  // The canvas of the page serves as the JPEG encoder. The result comes back as a data URL,
  // because evaluate returns values that can be serialized.
  const url = await page.evaluate(
    ([fill, ...size]) => {
      const canvas = document.createElement('canvas');
      [canvas.width, canvas.height] = size;
      const context = canvas.getContext('2d')!;
      context.fillStyle = fill;
      context.fillRect(0, 0, ...size);
      return canvas.toDataURL('image/jpeg');
    },
    [color, width, height] as const,
  );
  const bytes = Buffer.from(url.slice(url.indexOf(',') + 1), 'base64');
  const note = Buffer.from(`Exif\0\0${PLACE}`);
  // A JPEG segment is a marker, a length of two bytes and the content. The length counts itself
  // but not the marker: 6 bytes of Exif header and 17 of PLACE give 23, plus 2 is 25. Its high
  // byte is fixed at 0, so a note may have up to 253 bytes.
  const segment = Buffer.concat([Buffer.from([0xff, 0xe1, 0, note.length + 2]), note]);
  // The first two bytes mark the start of a JPEG, and the segment belongs right behind them.
  return Buffer.concat([bytes.subarray(0, 2), segment, bytes.subarray(2)]);
}

interface Picked {
  readonly name: string;
  readonly mimeType: string;
  readonly buffer: Buffer;
}

/**
 * The parameters fit the callback of map, so photos.map(photo) names the files roof-0.jpg,
 * roof-1.jpg and so on.
 */
const photo = (buffer: Buffer, at = 0): Picked => ({ name: `roof-${at}.jpg`, mimeType: 'image/jpeg', buffer });

const attach = (page: Page, files: readonly Picked[]): Promise<void> => pickFiles(page, [...files]);

/** Drops a file onto the message box, or pastes it there. */
async function bring(page: Page, way: 'drop' | 'paste', { name, mimeType, buffer }: Picked): Promise<void> {
  // evaluate can't hand over a Buffer as such, so the content travels as base64 and becomes bytes
  // again in the page.
  await composerOf(page).evaluate(
    (box, file) => {
      const data = new DataTransfer();
      const content = Uint8Array.from(atob(file.content), (character) => character.charCodeAt(0));
      data.items.add(new File([content], file.name, { type: file.type }));
      const how = { bubbles: true, cancelable: true };
      box.dispatchEvent(
        file.way === 'drop'
          ? new DragEvent('drop', { ...how, dataTransfer: data })
          : new ClipboardEvent('paste', { ...how, clipboardData: data }),
      );
    },
    { way, name, type: mimeType, content: buffer.toString('base64') },
  );
}

/** All files that an account has on the media server. */
async function storedFiles(pubkey: string): Promise<Buffer[]> {
  const [server = ''] = inject('network').media;
  const list = (await (await fetch(`${server}/list/${pubkey}`)).json()) as { url: string }[];
  return Promise.all(list.map(async ({ url }) => Buffer.from(await (await fetch(url)).arrayBuffer())));
}

/**
 * tag keeps the raw entries, for those that a test wants to see as they were sent, such as
 * 'duration 1'.
 */
interface ReceivedFile extends ImetaInfo {
  readonly content: Buffer;
  readonly tag: readonly string[];
}

/** The files that another device has received with a message, decrypted with the keys in the message. */
async function receivedFiles(page: Page, isWanted: (content: string, tags: string[][]) => boolean) {
  const find = async () => (await storedEvents(page)).find(({ content, tags }) => isWanted(content, tags));
  await expect.poll(find).toBeDefined();
  // The poll above waits but doesn't hand on the event, so it is looked up once more.
  const { tags = [] } = (await find()) ?? {};
  return Promise.all(
    [...parseImetaTags(tags).values()].map(async (file): Promise<ReceivedFile> => {
      const { key = '', nonce = '' } = file.encryption ?? {};
      // Works outside the page with the key from the message, so it also shows that the message
      // alone is enough to read the file.
      const content = await decryptAttachment(await (await fetch(file.url)).arrayBuffer(), key, nonce);
      const tag = tags.find((entries) => entries.includes(`url ${file.url}`)) ?? [];
      return { ...file, tag, content: Buffer.from(content) };
    }),
  );
}

test('images reach another member with their text, and the media server can’t read them', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  const photos = [await takePhoto(alice, 'teal'), await takePhoto(alice, 'maroon')];
  const before = await storedFiles(member('alice').pubkey);
  await attach(alice, photos.map(photo));
  await alice.getByRole('button', { name: 'Preview roof-1.jpg' }).hover();
  await trayOf(alice).last().getByRole('button', { name: 'Edit attachment' }).click();
  await alice.getByLabel('Description (alt text)').fill('The second half of the roof');
  await alice.getByRole('button', { name: 'Save' }).click();
  const words = `The roof is tight again ${Date.now()}`;
  await composerOf(alice).fill(words);
  await send(alice);

  const received = bob.getByRole('article').filter({ hasText: words });
  await received.getByRole('img', { name: 'The second half of the roof' }).waitFor();
  // naturalWidth is 0 until a picture has loaded. The photos are 640 wide, so the threshold counts
  // them but leaves out small pictures such as icons.
  const isShown = () =>
    received
      .locator('img')
      .evaluateAll((pictures) => pictures.filter((picture) => (picture as HTMLImageElement).naturalWidth > 300).length);
  await expect.poll(isShown).toBe(2);
  expect(await received.textContent()).not.toContain('http');

  // The list has the newest files first, so the earlier ones are cut from its end: with 3 of them,
  // slice(0, -3). With none, -0 is falsy and becomes undefined, which keeps the whole list,
  // whereas slice(0, 0) would be empty.
  const files = (await storedFiles(member('alice').pubkey)).slice(0, -before.length || undefined);
  expect(files.length).toBe(2);
  for (const file of files) {
    expect(file.includes(PLACE)).toBe(false);
    // A file that still began with these two bytes would look like a plain JPEG.
    expect(file.subarray(0, 2).equals(Buffer.from([0xff, 0xd8]))).toBe(false);
  }
});

/** Two frames of one pixel, with a comment. */
const GIF = Buffer.from(
  'R0lGODlhAQABAIAAAAAAAP///yH/C05FVFNDQVBFMi4wAwEAAAAh+QQACgAAACwAAAAAAQABAAACAkQBACH5BAAKAAAALAAAAAABAAEAAAICTAEAOw==',
  'base64',
);

test('files of all types reach another member, whether picked, dropped or pasted', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  // Larger than what is sent: 1920x1080 is scaled by 2/3 to the 1280x720 expected below.
  const film = await makeFilm(browser, { width: 1920, height: 1080, seconds: 1 });
  const paper = { name: 'plan of the roof.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF-1.4 plan') };
  const other = { name: 'antenna.settings', mimeType: '', buffer: Buffer.from('gain=11') };
  await attach(alice, [{ name: 'walk.mp4', mimeType: 'video/mp4', buffer: film }, other]);
  await bring(alice, 'drop', paper);
  await bring(alice, 'paste', { name: 'wave.gif', mimeType: 'image/gif', buffer: GIF });
  await uploaded(alice, 4);
  await alice.getByRole('button', { name: 'Mark as spoiler: walk.mp4' }).click();
  const words = `All that I have of the roof ${Date.now()}`;
  await composerOf(alice).fill(words);
  await send(alice);

  const files = await receivedFiles(bob, (content) => content.startsWith(words));
  // The files keep the order in which they were attached: the two picked, then the dropped one,
  // then the pasted one.
  const [walk, settings, plan, wave] = files;
  expect(walk).toMatchObject({ mime: 'video/mp4', name: 'walk.mp4', dim: '1280x720', spoiler: true });
  expect(walk?.tag).toContain('duration 1');
  expect(walk?.blurhash).toBeTruthy();
  expect(walk?.content.subarray(4, 8).toString()).toBe('ftyp');
  expect(settings).toMatchObject({ name: other.name, size: '7', content: other.buffer });
  expect(plan).toMatchObject({ mime: 'application/pdf', name: paper.name, content: paper.buffer });
  expect(wave).toMatchObject({ mime: 'image/gif', dim: '1x1', content: GIF });
});

/** Files from cameras and other programs, each with metadata about the place, the device or the author. */
async function notedFiles(page: Page): Promise<Picked[]> {
  const [jpeg, png, webp] = (
    await page.evaluate(() => {
      const canvas = document.createElement('canvas');
      return ['jpeg', 'png', 'webp'].map((type) => canvas.toDataURL(`image/${type}`).replace(/^.*,/, ''));
    })
  ).map((content) => Buffer.from(content, 'base64')) as [Buffer, Buffer, Buffer];
  const size = { width: 320, height: 180, seconds: 1 };
  const [film, webm] = [await makeFilm(browser, size), await makeFilm(browser, { ...size, isWebm: true })];
  const photo = join(jpeg.subarray(0, 2), jpegSegment(0xe1, 'Exif\0\0', exifData(1, 'photo')), jpeg.subarray(2));
  // MP4 files are a sequence of boxes, so this one can simply be appended.
  const note = box('udta', secret('place'));
  const tiff = new TiffBuilder();
  const pixels = tiff.add('PIXELS');
  // Tag 273 tells where the image data lies and 279 how long it is, 6 bytes for 'PIXELS'.
  const tiffFile = tiff.file(
    tiff.addDirectory([tiffText(271, secret('make')), tiffLong(273, pixels), tiffLong(279, 6)]),
  );
  const heif = avifPhoto();
  // Bytes 8 to 11 hold the brand of the format, so this turns the AVIF photo into a HEIC one.
  heif.set(Buffer.from('heic'), 8);
  // Metadata goes where each format allows it. In the PNG that is after 33 bytes, 8 of signature
  // and 25 of the IHDR chunk. For WebP, the 12 bytes of the RIFF header are left off before the
  // chunks are put together anew.
  const files: [name: string, mimeType: string, content: Uint8Array][] = [
    ['two pictures.jpg', 'image/jpeg', join(photo, photo, secret('tail'))],
    ['moving.jpg', 'image/jpeg', join(photo, film, note)],
    ['a.png', 'image/png', join(png.subarray(0, 33), pngChunk('tEXt', secret('author')), png.subarray(33))],
    ['a.webp', 'image/webp', webpFile(webp.subarray(12), riffChunk('EXIF', exifData(1, 'webp')))],
    ['a.gif', 'image/gif', join(GIF, secret('tail'))],
    ['a.tif', 'image/tiff', join(tiffFile, secret('tail'))],
    ['a.heic', 'image/heic', heif],
    ['a.mp4', 'video/mp4', join(film, note)],
    ['a.mov', 'video/quicktime', join(film, note)],
    ['a.webm', 'video/webm', join(webm, element(0x1254c367, secret('tags')))],
  ];
  return files.map(([name, mimeType, content]) => ({ name, mimeType, buffer: Buffer.from(content) }));
}

test('sent images and videos contain no metadata about place, time or device', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  const files = await notedFiles(alice);
  // Makes sure that secretsIn finds something in each file beforehand; otherwise the empty result
  // at the end would prove nothing.
  expect(files.filter(({ buffer }) => secretsIn(buffer).length === 0)).toEqual([]);
  await attach(alice, files);
  await uploaded(alice, files.length);
  const words = `From all my cameras ${Date.now()}`;
  await composerOf(alice).fill(words);
  await send(alice);
  const received = await receivedFiles(bob, (content) => content.startsWith(words));
  // A file that got lost would show no secrets either, so the number is checked first.
  expect(received.length).toBe(files.length);
  expect(received.flatMap(({ content }) => secretsIn(content))).toEqual([]);
});

test('a failed upload keeps the text and can be retried without picking the file again', async () => {
  const network = await startOwnRelays();
  const device = await network.openDevice(browser);
  try {
    const alice = await device.newPage();
    await signIn(alice, member('alice').nsec);
    await composerOf(alice).fill('Look at this');
    network.media.refuseUploads({ status: 413, reason: 'Only stamps fit in here' });
    await attach(alice, [photo(await takePhoto(alice, 'olive'))]);
    await alice.getByText('Only stamps fit in here').waitFor();
    // The refused file has left the tray, yet 'Try again' below uploads it without another pick.
    expect(await trayOf(alice).count()).toBe(0);
    network.media.refuseUploads();
    await alice.getByRole('button', { name: 'Try again' }).click();
    await uploaded(alice, 1);
    await send(alice);
    await alice
      .getByRole('article')
      .filter({ hasText: 'Look at this' })
      .getByRole('button', { name: /image/i })
      .waitFor();
  } finally {
    await device.close();
    await network.close();
  }
});

test('a text can be written during an upload, and both are kept while another channel is open', async () => {
  const network = await startOwnRelays();
  const device = await network.openDevice(browser);
  try {
    const alice = await device.newPage();
    await signIn(alice, member('alice').nsec);
    // Keeps uploads pending, so that their state can be observed without a race against their end.
    network.media.misbehave('answers no upload');
    const picture = photo(await takePhoto(alice, 'navy'));
    await attach(alice, [picture]);
    await alice.getByRole('status', { name: 'roof-0.jpg: Uploading' }).waitFor();
    await composerOf(alice).pressSequentially('Not yet');
    // Enter must not send while the upload is pending. The last check of the test looks for the
    // message that this would have produced.
    await alice.keyboard.press('Enter');
    expect(await alice.getByRole('button', { name: 'Uploading attachment' }).isDisabled()).toBe(true);
    await alice.getByRole('button', { name: 'Cancel roof-0.jpg' }).click();
    expect(await trayOf(alice).count()).toBe(0);

    await attach(alice, [picture]);
    await alice.getByRole('status', { name: 'roof-0.jpg: Uploading' }).waitFor();
    await alice.getByRole('link', { name: 'antennas' }).click();
    // Text and files belong to the channel they were put in, so the other channel starts with an
    // empty tray.
    await expect.poll(() => trayOf(alice).count()).toBe(0);
    await alice.getByRole('link', { name: 'Chat', exact: true }).click();
    await expect.poll(() => composerOf(alice).inputValue()).toBe('Not yet');
    await alice.getByRole('status', { name: 'roof-0.jpg: Uploading' }).waitFor();
    expect(await alice.getByRole('article').filter({ hasText: 'Not yet' }).count()).toBe(0);
  } finally {
    await device.close();
    await network.close();
  }
});

test('a voice recording stops after a minute, and reaches another member once it is sent', async () => {
  const [alice, bob] = await Promise.all([arrive('alice'), arrive('bob')]);
  await alice.getByRole('button', { name: 'Voice message' }).click();
  const bar = alice.getByRole('group', { name: 'Voice message' });
  // Waits for a second to pass, as 0:00 doesn't match but 0:01 does. The recording has then really
  // begun before the clock jumps.
  await bar.getByText(/^0:\d*[1-9]/).waitFor();
  // Moves the clock forward by a minute.
  await alice.evaluate(() => {
    // Without bind, calling now detached from performance would throw.
    const now = performance.now.bind(performance);
    performance.now = () => now() + 60_000;
  });
  await bar.getByText(/^1:0\d$/).waitFor();
  // Starts listening before the click, so that a quick response isn't missed.
  const uploading = alice.waitForResponse((response) => response.request().method() === 'PUT');
  await bar.getByRole('button', { name: 'Send' }).click();
  const { url } = (await (await uploading).json()) as { readonly url: string };
  await alice.getByRole('button', { name: 'Voice message' }).waitFor();

  // Other tests send voice messages to the same community.
  const [voice] = await receivedFiles(bob, (content) => content === url);
  expect(voice?.mime).toMatch(/^audio\//);
  // 60 seconds come from the moved clock and the rest from the time really recorded, so 60 to 69
  // are accepted.
  expect(voice?.tag.find((entry) => entry.startsWith('duration '))).toMatch(/ 6\d$/);
  expect(voice?.content.length).toBeGreaterThan(500);
});
