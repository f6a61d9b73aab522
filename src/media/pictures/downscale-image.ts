// Makes the small copy of a large picture.
import { sniffImageMime } from '#src/core/media/file-types.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { canDesktopFetchImage, desktopFetchImage } from '#src/core/desktop/desktop-image.ts';
import { lazyModule } from '#src/core/waves.ts';
import { isCanvasReadbackReliable } from '#src/shell/ui/people/canvas-readback.ts';
import { createQueue } from './create-queue.ts';
import type { DecodedAnimation } from './decoded-animation.ts';
import { isAnimatedImage } from './is-animated-image.ts';
import { MIN_GAIN, scaledSize } from './smaller-size.ts';

const loadDecoder = lazyModule('page', () => import('./decoded-animation.ts'));

/** The address of a picture, or the frames of a moving one. */
export type SmallCopy = string | DecodedAnimation;

export interface CopyRequest {
  readonly url: string;
  /** The short side in pixels. */
  readonly size: number;
  /** A moving picture becomes its first frame. */
  readonly still: boolean;
}

const SNIFFED_BYTES = 4_096;
const QUALITY = 0.9;
/** Six pictures of a server that never answers would hold up all others. */
const LIMIT_MS = 15_000;

const fetchInTurn = createQueue(6);
const decodeInTurn = createQueue(2);
/** Their servers don't let the page read their pictures, or don't answer in time; elements may still show them. */
const closedHosts = new Set<string>();

export const forgetClosedHosts = (): void => closedHosts.clear();

export const canDownscale = (): boolean =>
  typeof createImageBitmap === 'function' && typeof OffscreenCanvas === 'function';

/** Nothing when the picture itself is as good or can't be read. */
export async function downscaleImage({ url, size, still }: CopyRequest): Promise<SmallCopy | undefined> {
  if (!isCanvasReadbackReliable()) return undefined;
  try {
    const blob = await fetchInTurn(() => fetchImageBlob(url));
    if (!blob) return undefined;
    const head = new Uint8Array(await blob.slice(0, SNIFFED_BYTES).arrayBuffer());
    const type = sniffImageMime(head) ?? blob.type;
    const moves = !still && isAnimatedImage(type, head);
    return await decodeInTurn<SmallCopy | undefined>(async () => {
      if (!moves) return copyFirstFrame(blob, size, still);
      const { decodeAnimation } = await loadDecoder();
      return decodeAnimation(blob, type, size);
    });
  } catch {
    return undefined; // The picture is shown as it is, or fails where it is shown.
  }
}

async function copyFirstFrame(blob: Blob, size: number, still: boolean): Promise<string | undefined> {
  const picture = await createImageBitmap(blob);
  try {
    const scale = size / Math.min(picture.width, picture.height);
    if (scale * MIN_GAIN >= 1 && !still) return undefined;
    const { width, height } = scaledSize(picture.width, picture.height, Math.min(1, scale));
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext('2d');
    if (!context) return undefined;
    context.imageSmoothingQuality = 'high';
    context.drawImage(picture, 0, 0, width, height);
    return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/webp', quality: QUALITY }));
  } finally {
    picture.close();
  }
}

async function fetchImageBlob(url: string): Promise<Blob | undefined> {
  const host = /^(?:blob|data):/i.test(url) ? undefined : parseUrl(url)?.host;
  if (!host || !closedHosts.has(host)) {
    const signal = AbortSignal.timeout(LIMIT_MS);
    const request = fetch(url, { signal, credentials: 'omit', referrerPolicy: 'no-referrer' });
    const response = await request.catch(() => undefined);
    // One large picture over a slow network says nothing about the others of its server.
    if (response) return response.ok ? response.blob() : undefined;
    if (!host) return undefined;
    closedHosts.add(host);
  }
  return canDesktopFetchImage() ? ((await desktopFetchImage(url)) ?? undefined) : undefined;
}
