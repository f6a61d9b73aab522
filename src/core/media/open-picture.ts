// Checks images of other users before they are rendered. A small SVG can freeze the page for minutes, and so can a
// photo of enormous size. The type is detected from the file's own bytes, and exactly these bytes are rendered: on a
// second request, the server could answer with other ones.
import { steadyMs } from '../clock.ts';
import { createQueue } from '../create-queue.ts';
import { canDesktopFetchImage, desktopFetchImage } from '../desktop/desktop-image.ts';
import { registerExitReset } from '../exit-resets.ts';
import { parseUrl } from '../urls/parse-url.ts';
import { sniffImageMime } from './sniff-image-mime.ts';
import { isInlineMediaUrl } from './media-urls.ts';
import type { OpenedPicture } from './opened-pictures.ts';

const SNIFFED_BYTES = 64;
/** Without a limit, six images on a server that never answers would block all others. */
const ANSWER_LIMIT_MS = 15_000;
const LIMIT_MS = 120_000;
const SILENT_HOST_REST_MS = 60_000;

const askInTurn = createQueue(6);
/** By host, when to try again on the steady clock. */
const silentHosts = new Map<string, number>();

/** `undefined` when the file is no image, is an SVG, or can't be read from a page. */
export async function openPicture(url: string): Promise<OpenedPicture | undefined> {
  if (isInlineMediaUrl(url)) {
    // The app creates no URLs for SVGs of other users; see `safeBlobType`.
    const size = /^(?:blob:|data:image\/(?!svg))/i.test(url) ? await measure(url) : undefined;
    return size && { ...size, src: url, bytes: 0, close: () => {} };
  }
  const file = await fetchPicture(url);
  if (!file) return undefined;
  const head = new Uint8Array(await file.slice(0, SNIFFED_BYTES).arrayBuffer());
  // Browsers render SVG only if the type says so, and detect all other image formats by themselves.
  const blob = file.slice(0, file.size, sniffImageMime(head) ?? 'application/octet-stream');
  const src = URL.createObjectURL(blob);
  const close = () => URL.revokeObjectURL(src);
  const size = await measure(src);
  if (!size) close();
  return size && { ...size, src, blob, bytes: blob.size, close };
}

export const forgetSilentHosts = (): void => silentHosts.clear();

/** An image element outside the document reads the size without rendering anything. */
function measure(src: string): Promise<{ readonly width: number; readonly height: number } | undefined> {
  return new Promise((resolve) => {
    const image = new Image();
    image.onload = () => resolve({ width: image.naturalWidth, height: image.naturalHeight });
    image.onerror = () => resolve(undefined);
    image.src = src;
  });
}

async function fetchPicture(url: string): Promise<Blob | undefined> {
  const host = parseUrl(url)?.host ?? '';
  if (steadyMs() < (silentHosts.get(host) ?? 0)) return undefined;
  const silence = new AbortController();
  const signal = AbortSignal.any([silence.signal, AbortSignal.timeout(LIMIT_MS)]);
  const response = await askInTurn(async () => {
    const timer = setTimeout(() => silence.abort(), ANSWER_LIMIT_MS);
    const request = fetch(url, { signal, credentials: 'omit', referrerPolicy: 'no-referrer' });
    return request.catch(() => undefined).finally(() => clearTimeout(timer));
  });
  if (response) return response.ok ? response.blob().catch(() => undefined) : undefined;
  if (silence.signal.aborted) {
    if (silentHosts.size === 0) registerExitReset('silent hosts', forgetSilentHosts);
    silentHosts.set(host, steadyMs() + SILENT_HOST_REST_MS);
  }
  return canDesktopFetchImage() ? ((await desktopFetchImage(url)) ?? undefined) : undefined;
}
