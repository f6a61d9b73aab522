/*
 * Encodes a short test video inside a browser page, since WebCodecs and the canvas exist there and
 * not in Node. The page and the mediabunny module are answered by a route handler, so no server
 * runs. The finished bytes come back to Node as base64 text.
 */
import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { Browser } from 'playwright-core';

const LIBRARY = fileURLToPath(
  new URL('../../../node_modules/mediabunny/dist/bundles/mediabunny.min.mjs', import.meta.url),
);
/** A URL that the test itself serves. Browsers only encode video on secure origins. */
const STUDIO = 'http://localhost:9';
const PAGE =
  '<script type="module">import * as films from "/films.mjs"; Object.assign(globalThis, { films });</script>';

export interface FilmOptions {
  readonly width: number;
  readonly height: number;
  readonly seconds: number;
  /** Writes a WebM, as browsers record it, in place of an MP4. */
  readonly isWebm?: boolean;
}

/** Makes a video such as cameras write it: H.264 in an MP4, with the index at the end. */
export async function makeFilm(browser: Browser, options: FilmOptions): Promise<Buffer> {
  const page = await browser.newPage();
  // Must precede `goto`, because nothing else answers at this address.
  await page.route(`${STUDIO}/**`, (route) =>
    route.request().url().endsWith('.mjs')
      ? route.fulfill({ contentType: 'text/javascript', body: readFileSync(LIBRARY) })
      : route.fulfill({ contentType: 'text/html', body: PAGE }),
  );
  await page.goto(STUDIO);
  // The page script sets this global once its import has finished; `evaluate` reads it straight
  // away.
  await page.waitForFunction('globalThis.films');
  const encoded = await page.evaluate(async ({ width, height, seconds, isWebm }) => {
    const { films } = globalThis as unknown as { films: typeof import('mediabunny') };
    const { BufferTarget, CanvasSource, Mp4OutputFormat, Output, Quality, WebMOutputFormat } = films;
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext('2d')!;
    const target = new BufferTarget();
    const format = isWebm ? new WebMOutputFormat() : new Mp4OutputFormat({ fastStart: false });
    const output = new Output({ format, target });
    const source = new CanvasSource(canvas, {
      codec: isWebm ? 'vp8' : 'avc',
      quality: new Quality({ bitrate: 500_000 }),
    });
    output.addVideoTrack(source);
    await output.start();
    // Ten frames per second: 2 seconds give 20 frames, starting at 0 to 1.9 and lasting 0.1 each.
    // The hue moves 9 degrees per frame, so neighbouring frames differ.
    for (let frame = 0; frame < seconds * 10; frame++) {
      context.fillStyle = `hsl(${frame * 9} 70% 50%)`;
      context.fillRect(0, 0, width, height);
      await source.add(frame / 10, 0.1);
    }
    await output.finalize();
    // `evaluate` can't return a raw buffer intact, and `btoa` accepts only characters up to 255,
    // hence one character per byte. The buffer is filled by `finalize`.
    return btoa(Array.from(new Uint8Array(target.buffer!), (byte) => String.fromCharCode(byte)).join(''));
  }, options);
  await page.close();
  return Buffer.from(encoded, 'base64');
}
