import { createTimedWorker } from '../workers/timed-worker.ts';

/** Some devices can't hold larger images in memory twice. */
const MAX_BYTES = 40 * 2 ** 20;
/**
 * The page shows files up to this size without being blocked. Larger files can contain a huge number of pixels in few
 * colours.
 */
const SMALL_BYTES = 2 ** 16;
/** Of a tile beside the message input. */
const TILE_SIDE_PX = 224;
const LIMIT_MS = 20_000;

export interface PreviewQuestion {
  readonly file: Blob;
  readonly shortSide: number;
}

export interface Preview {
  readonly picture: Blob;
  /** Of the original image. */
  readonly width: number;
  readonly height: number;
}

const askWorker = createTimedWorker<PreviewQuestion, Preview | undefined>(
  () => new Worker(new URL('./preview.worker.ts', import.meta.url), { type: 'module', name: 'previews' }),
  LIMIT_MS,
  undefined,
  { endsIdle: true },
);

/** A preview for a tile. Undefined if the file isn't an image, or can't be shown here. */
export async function previewOf(file: Blob): Promise<Blob | undefined> {
  if (file.type.startsWith('image/') && file.size <= SMALL_BYTES) return file;
  return (await smallerCopyOf(file, TILE_SIDE_PX))?.picture;
}

/** Undefined for SVG files, and if the file is too large or isn't an image. */
export async function smallerCopyOf(file: Blob, shortSide: number): Promise<Preview | undefined> {
  return file.type.startsWith('image/') && file.size < MAX_BYTES ? askWorker({ file, shortSide }) : undefined;
}
