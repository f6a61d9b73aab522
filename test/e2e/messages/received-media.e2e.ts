// Viewing, playing and saving files that another member has sent.
import { readFile } from 'node:fs/promises';
import type { BrowserContextOptions, Locator, Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { encryptAttachmentFile } from '#src/core/media/attachment-crypto.ts';
import { buildImetaTag } from '#src/core/profiles/imeta.ts';
import { drawPortrait } from '../../network/portrait.ts';
import { openOwnRelays } from '../support/own-relays.ts';
import { member, signIn } from '../support/steps.ts';
import { writeMessages } from '../support/written-messages.ts';

const { browser, network } = await openOwnRelays();
let sentFilm: Bytes;
// All files are sent once and then only read by the tests. The constants used here are declared
// further down, which works because the hook runs after the whole module has been evaluated.
beforeAll(async () => {
  sentFilm = await recordFilm();
  const forgery = new TextEncoder().encode('something else');
  // Sixty uneven values from 10 to 89, the same on each run: they start with 10, 47, 84 and 41,
  // since 3 * 37 = 111 leaves 31 when divided by 80.
  const voice = { waveform: Array.from({ length: 60 }, (_, at) => 10 + ((at * 37) % 80)).join(' '), duration: '1' };
  await send([
    { text: 'The plan', name: 'roof plan.pdf', type: 'application/pdf', bytes: PDF },
    { text: 'The part', name: 'foot.stl', type: 'model/stl', bytes: MODEL },
    { text: 'The sound', name: 'mast.wav', type: 'audio/wav', bytes: recordTone('Mast in the wind') },
    { text: 'Listen', name: 'voice.wav', type: 'audio/wav', bytes: recordTone(''), about: voice },
    { text: 'The pass', name: 'pass.webm', type: 'video/webm', bytes: sentFilm, about: { dim: '640x360' } },
    { text: 'It moves', name: 'dot.gif', type: 'image/gif', bytes: GIF, about: { alt: 'A dot', dim: '100x100' } },
    { text: 'The false plan', name: 'false.pdf', type: 'application/pdf', bytes: PDF, forgery },
    { text: 'The false face', name: 'false.png', type: 'image/png', bytes: PICTURE, forgery },
    { text: 'The false pass', name: 'false.webm', type: 'video/webm', bytes: sentFilm, forgery },
    { text: 'My face', name: 'bob.png', type: 'image/png', bytes: PICTURE, about: { alt: 'Two hills' } },
  ]);
});

type Bytes = Uint8Array<ArrayBuffer>;

interface SentFile {
  readonly text: string;
  readonly name: string;
  readonly type: string;
  readonly bytes: Bytes;
  /** Additional entries of the file's `imeta` tag. */
  readonly about?: Readonly<Record<string, string>>;
  /** Stored on the server in place of the file. */
  readonly forgery?: Bytes;
}

/** Bob sends the files as the program would: encrypted, with the keys in the message. */
async function send(files: readonly SentFile[]): Promise<void> {
  const messages = files.map(async ({ text, name, type, bytes, about = {}, forgery }, at) => {
    const sealed = await encryptAttachmentFile(new File([bytes], name, { type }));
    // A forgery replaces just the stored bytes. The tag still has the key, nonce and hash of the
    // true file, so the receiver is able to notice the difference.
    const stored = forgery ?? new Uint8Array(await sealed.file.arrayBuffer());
    // The server is given a neutral type, because what it stores is encrypted. The real type is in
    // the tag.
    const url = network.media.put(stored, 'application/octet-stream', member('bob').pubkey);
    // The size and the hash 'ox' describe the file before encryption. The entries from about come
    // last.
    const tag = buildImetaTag([
      ['url', url],
      ['m', type],
      ['name', name],
      ['size', String(bytes.length)],
      ['encryption-algorithm', 'aes-gcm'],
      ['decryption-key', sealed.key],
      ['decryption-nonce', sealed.nonce],
      ['ox', sealed.originalHash],
      ...Object.entries(about),
    ]);
    // The times put the messages in the order of the list, one second apart. Of ten files, the
    // first is dated ten seconds ago and the last one second ago.
    return { text, tags: [tag], ms: Date.now() - (files.length - at) * 1000 };
  });
  const wraps = await writeMessages('chat', await Promise.all(messages));
  // The messages are put into each relay directly, so they are there before any page connects.
  for (const relay of network.relays) relay.add(...wraps);
}

/** One second of a tone that gets louder, with a title in its metadata. */
function recordTone(title: string): Bytes {
  // 8,000 samples at 8,000 per second make one second. The loudest possible value is 7,999 * 3 =
  // 23,997, which stays below the limit of 32,767 for 16 bits.
  const samples = Int16Array.from({ length: 8_000 }, (_, at) => Math.sin(at / 3) * at * 3);
  // WAV files store their numbers with the lowest byte first.
  const number = (value: number, size: number) => {
    const bytes = Buffer.alloc(size);
    bytes.writeUIntLE(value, 0, size);
    return bytes;
  };
  // A chunk is a name of four characters, the length of its content in four bytes, and the
  // content. Chunks can be parts of other chunks, which is how the whole file is put together
  // below.
  const chunk = (name: string, ...parts: readonly (string | Uint8Array)[]) => {
    const content = Buffer.concat(parts.map((part) => Buffer.from(part as string)));
    return Buffer.concat([Buffer.from(name), number(content.length, 4), content]);
  };
  // Uncompressed samples, one channel, 8,000 samples and 16,000 bytes per second, 2 bytes per
  // sample and 16 bits. These numbers have to agree with each other and with the samples above.
  const format = [number(1, 2), number(1, 2), number(8_000, 4), number(16_000, 4), number(2, 2), number(16, 2)];
  // The title is filled up with zeros to 20 bytes. Chunks have to start at even positions, and an
  // even length keeps it that way for the sound that follows.
  const notes = chunk('LIST', 'INFO', chunk('INAM', title.padEnd(20, '\0')));
  const sound = chunk('data', new Uint8Array(samples.buffer));
  return new Uint8Array(chunk('RIFF', 'WAVE', chunk('fmt ', ...format), notes, sound));
}

/** Two seconds of a disc that moves across the picture. */
async function recordFilm(): Promise<Bytes> {
  // The film is recorded in a page because MediaRecorder and canvas belong to the browser, not to
  // Node.
  const page = await browser.newPage();
  const base64 = await page.evaluate(async () => {
    const canvas = document.createElement('canvas');
    [canvas.width, canvas.height] = [640, 360];
    const context = canvas.getContext('2d')!;
    const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType: 'video/webm;codecs=vp8' });
    const pieces: Blob[] = [];
    recorder.ondataavailable = ({ data }) => pieces.push(data);
    recorder.start();
    // Fifty steps of 40 ms take about two seconds and match the 25 pictures per second of the
    // stream. The disc moves from 60 to 550 and, with a radius of 50, stays inside the 640 pixels.
    // The angle of 7 is more than a full turn, so the circle is closed.
    for (let at = 0; at < 50; at++) {
      context.fillStyle = 'teal';
      context.fillRect(0, 0, 640, 360);
      context.fillStyle = 'gold';
      context.beginPath();
      context.arc(60 + at * 10, 180, 50, 0, 7);
      context.fill();
      await new Promise((resolve) => setTimeout(resolve, 40));
    }
    // The handler is set before stop is called. The recorder hands over its last data before it
    // reports the stop, so the pieces are complete after the wait.
    const stopped = new Promise((resolve) => (recorder.onstop = resolve));
    recorder.stop();
    await stopped;
    const bytes = new Uint8Array(await new Blob(pieces).arrayBuffer());
    // Results of evaluate are serialised on their way to Node, so the bytes travel as base64. btoa
    // takes characters up to 255, hence one character for each byte.
    return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
  });
  await page.close();
  return new Uint8Array(Buffer.from(base64, 'base64'));
}

/** A pyramid as a 3D model (STL). */
function buildModel(): Bytes {
  const corners = [
    [0, 0, 0],
    [10, 0, 0],
    [10, 10, 0],
    [0, 10, 0],
    [5, 5, 9],
  ];
  // Two triangles form the square base and four lead up to the fifth corner, the tip. The normals
  // are written as zero, so the order of the corners alone tells which side is outside: 0, 2, 1
  // faces down.
  const faces = [[0, 2, 1], [0, 3, 2], [0, 1, 4], [1, 2, 4], [2, 3, 4], [3, 0, 4]]; // prettier-ignore
  const facets = faces.map(
    (face) =>
      `facet normal 0 0 0\nouter loop\n${face.map((corner) => `vertex ${corners[corner]!.join(' ')}`).join('\n')}\nendloop\nendfacet`,
  );
  return new TextEncoder().encode(`solid pyramid\n${facets.join('\n')}\nendsolid pyramid\n`);
}

/**
 * The content matters just for comparison: the file is saved, never opened.
 */
const PDF = new TextEncoder().encode('%PDF-1.4\n% the plan of the roof\n%%EOF\n');
const MODEL = buildModel();
/** Two frames of one pixel. */
const GIF = new Uint8Array(
  Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAAAAAAALAAAAAABAAEAAAICRAEAIfkEAAAAAAAsAAAAAAEAAQAAAgJMAQA7', 'base64'),
);
const PICTURE = new Uint8Array(drawPortrait('b0b'.padEnd(64, '5')));

const messageOf = (page: Page, text: string): Locator => page.getByRole('article').filter({ hasText: text });

/** Signs in as Alice, and waits for the messages. */
async function arrive(options: BrowserContextOptions): Promise<Page> {
  const device = await network.openDevice(browser, options);
  // Headless browsers have no share sheet.
  await device.addInitScript(() => {
    // The fake notes the name and type of each shared file, such as 'plan.pdf application/pdf'.
    // The list is made global because later calls of evaluate can't reach the variables of this
    // function.
    const shared: string[] = [];
    const share = async ({ files = [] }: ShareData) =>
      void shared.push(...files.map(({ name, type }) => `${name} ${type}`));
    Object.assign(navigator, { canShare: () => true, share });
    Object.assign(globalThis, { shared });
  });
  const page = await device.newPage();
  await signIn(page, member('alice').nsec);
  // This is the newest of the messages sent above, and the button carries the alternative text of
  // its picture.
  await messageOf(page, 'My face').getByRole('button', { name: 'Two hills' }).waitFor();
  return page;
}

const sharedFrom = (page: Page) => page.evaluate(() => (globalThis as unknown as { shared: string[] }).shared);

async function savedBy(page: Page, press: () => Promise<void>) {
  // The wait for the download starts before the press, because a quick download could otherwise be
  // over before anybody listens.
  const [download] = await Promise.all([page.waitForEvent('download'), press()]);
  // The file is read at once, since the browser's temporary downloads are deleted together with
  // their context.
  return { name: download.suggestedFilename(), bytes: new Uint8Array(await readFile(await download.path())) };
}

test('received files can be opened by mouse and keyboard, and are saved unchanged', async () => {
  const page = await arrive({ viewport: { width: 1440, height: 900 } });
  const press = (text: string, name: string | RegExp) => messageOf(page, text).getByRole('button', { name }).click();

  // The server holds the encrypted bytes, so equality with the PDF shows that the file was
  // decrypted before it was saved, and under its own name.
  expect(await savedBy(page, () => press('The plan', /roof plan/))).toEqual({ name: 'roof plan.pdf', bytes: PDF });

  await messageOf(page, 'The part').getByRole('button', { name: 'View foot.stl in 3D' }).focus();
  await page.keyboard.press('Enter');
  const model = messageOf(page, 'The part').locator('canvas');
  await model.waitFor();
  expect((await savedBy(page, () => press('The part', 'Download foot.stl'))).bytes).toEqual(MODEL);

  // This title is found in the metadata of the sound, not in the file name or the message.
  await messageOf(page, 'The sound').getByText('Mast in the wind').waitFor();
  // The audio files play one after the other, starting with the first.
  await press('The sound', 'Play');
  // The first sound lasts one second, and then the next one starts by itself. The first must not
  // be playing any more.
  await messageOf(page, 'Listen').getByRole('button', { name: 'Pause' }).waitFor();
  expect(await messageOf(page, 'The sound').getByRole('button', { name: 'Pause' }).count()).toBe(0);

  await press('The pass', 'Play');
  await messageOf(page, 'The pass').getByRole('slider', { name: 'Seek' }).waitFor();
  const film = messageOf(page, 'The pass').locator('video');
  // A position that moves on shows that the film is really being played, not just displayed. 0.3
  // seconds is well within its length of two.
  await expect.poll(() => film.evaluate((video: HTMLVideoElement) => video.currentTime)).toBeGreaterThan(0.3);
  expect((await savedBy(page, () => press('The pass', 'Download video'))).bytes).toEqual(sentFilm);

  const moving = messageOf(page, 'It moves').getByRole('img', { name: 'A dot' });
  // The tag claims 100x100, but the GIF is one pixel wide. A natural width of 1 therefore comes
  // from the file itself.
  await expect.poll(() => moving.evaluate((gif: HTMLImageElement) => gif.naturalWidth)).toBe(1);

  await press('My face', 'Two hills');
  const viewer = page.getByRole('dialog', { name: 'Pictures' });
  await viewer.getByRole('img', { name: 'Two hills' }).waitFor();
  const kept = await savedBy(page, () => viewer.getByRole('button', { name: 'Download image' }).click());
  expect(kept.bytes).toEqual(PICTURE);
  await viewer.getByRole('button', { name: 'Share image' }).click();
  // The list holds exactly one entry, so none of the downloads above was handed to the share sheet
  // instead.
  await expect.poll(() => sharedFrom(page)).toEqual([expect.stringMatching(/\.png image\/png$/)]);
  await page.keyboard.press('Escape');
  await viewer.waitFor({ state: 'detached' });
  // There is no hook that closes the contexts in this group of tests, so each test closes its own.
  await page.context().close();
});

test('received images and videos can be opened, zoomed and shared by touch', async () => {
  const page = await arrive({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true });
  await messageOf(page, 'My face').getByRole('button', { name: 'Two hills' }).tap();
  const picture = page.getByRole('dialog', { name: 'Pictures' }).getByRole('img', { name: 'Two hills' });
  await picture.waitFor();
  const widthOf = async () => (await picture.boundingBox())!.width;
  const before = await widthOf();
  // Playwright's own touchscreen can just tap. Gestures with two fingers or a long press need the
  // DevTools protocol.
  const finger = await page.context().newCDPSession(page);
  // Each number is the horizontal place of one finger, all at the same height. The position in the
  // list serves as the finger's id, so a finger stays the same from one event to the next. Without
  // places, all fingers are lifted.
  const touch = async (type: 'touchStart' | 'touchMove' | 'touchEnd', ...places: readonly number[]) => {
    const touchPoints = places.map((x, id) => ({ x, y: 420, id }));
    await finger.send('Input.dispatchTouchEvent', { type, touchPoints });
  };
  // The fingers go from 30 to 60 pixels apart, which doubles the picture. Their middle stays at
  // 195, half the width of the window, so it is a pure zoom without a shift.
  await touch('touchStart', 180);
  await touch('touchStart', 180, 210);
  await touch('touchMove', 165, 225);
  await touch('touchEnd');
  // With a precision of 0, the width may differ by less than half a pixel.
  await expect.poll(widthOf).toBeCloseTo(before * 2, 0);
  await page.getByRole('button', { name: 'Close' }).tap();

  const film = messageOf(page, 'The pass').getByRole('button', { name: 'Play' });
  await film.scrollIntoViewIfNeeded();
  const { x, y } = (await film.boundingBox())!;
  // The finger stays down until the share button appears, which makes this a long press. It is
  // lifted before the tap, so that the two don't mix.
  await finger.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 40, y: y + 40 }] });
  const share = page.getByRole('button', { name: 'Share video' });
  await share.waitFor();
  await touch('touchEnd');
  await share.tap();
  await expect.poll(() => sharedFrom(page)).toEqual([expect.stringContaining('video/webm')]);
  await page.context().close();
});

test('a file that differs from the one sent is neither shown nor saved', async () => {
  const page = await arrive({ viewport: { width: 1440, height: 900 } });
  // Picture and video are refused without any action by the user, while the document below is
  // checked when somebody asks for it.
  await messageOf(page, 'The false face').getByText('Image unavailable').waitFor();
  await messageOf(page, 'The false pass').getByText('Video unavailable').waitFor();
  let downloads = 0;
  // The listener is added before the click, so that a download started by it would be counted.
  page.on('download', () => downloads++);
  const card = messageOf(page, 'The false plan').getByRole('button', { name: /false.pdf/ });
  await card.click();
  await card.getByText('Download failed. Tap to retry').waitFor();
  // The zero is read after the failure has been shown, when the attempt is over. Read any earlier,
  // it would prove nothing.
  expect(downloads).toBe(0);
  await page.context().close();
});
