import { createTimedWorker } from '../workers/timed-worker.ts';

/** Larger pictures are more than some devices can hold twice. */
const MAX_BYTES = 40 * 2 ** 20;
/** The page draws these itself without being held up. A larger file can hold very many pixels of few colours. */
const SMALL_BYTES = 2 ** 16;
/** Of a tile beside the text box. */
const TILE_SIDE_PX = 224;
const LIMIT_MS = 20_000;

export interface PreviewQuestion {
  readonly file: Blob;
  readonly shortSide: number;
}

export interface Preview {
  readonly picture: Blob;
  /** Of the file. */
  readonly width: number;
  readonly height: number;
}

const askWorker = createTimedWorker<PreviewQuestion, Preview | undefined>(
  () => new Worker(new URL('./preview.worker.ts', import.meta.url), { type: 'module', name: 'previews' }),
  LIMIT_MS,
  undefined,
  { endsIdle: true },
);

/** A picture of the file for a tile; nothing for what is no picture or can't be shown here. */
export async function previewOf(file: Blob): Promise<Blob | undefined> {
  if (file.type.startsWith('image/') && file.size <= SMALL_BYTES) return file;
  return (await smallerCopyOf(file, TILE_SIDE_PX))?.picture;
}

/** Nothing for drawings, and for what is no picture or too large. */
export async function smallerCopyOf(file: Blob, shortSide: number): Promise<Preview | undefined> {
  return file.type.startsWith('image/') && file.size < MAX_BYTES ? askWorker({ file, shortSide }) : undefined;
}
