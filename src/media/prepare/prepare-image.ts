// What a picture becomes before it leaves: no larger than anybody looks at it, and with nothing but what it shows.
import { encode } from 'blurhash';
import { isCanvasReadbackReliable } from '#src/shell/ui/people/canvas-readback.ts';
import { readCharacterCard, stripPngMetadataKeepCard } from '../cards/character-card.ts';
import { hasImageMetadata, stripChunkMetadata } from '../metadata/pictures/image-metadata.ts';
import { isPngSignature } from '../metadata/pictures/png-chunks.ts';
import { stripJpegMetadata } from '../metadata/pictures/jpeg-metadata.ts';
import { ANIMATION_SNIFF_BYTES, isAnimatedImage } from '../pictures/is-animated-image.ts';

const MAX_SIDE_PX = 1920;
const JPEG_QUALITY = 0.85;
const BLURHASH_WIDTH_PX = 64;

export interface PreparedImage {
  readonly content: Blob;
  /** Width, "x" and height. */
  readonly dim: string;
  readonly blurhash?: string | undefined;
}

export interface ImageQuestion {
  readonly file: Blob;
  /** The picture, where only the page can draw it. */
  readonly drawn?: ImageBitmap | undefined;
}
export type ImageAnswer = PreparedImage | { readonly failure: string };

export async function prepareImage({ file, drawn }: ImageQuestion): Promise<PreparedImage> {
  const bitmap = drawn ?? (await createImageBitmap(file));
  try {
    const bytes = new Uint8Array(await file.arrayBuffer());
    const clean = drawn ? undefined : cleanWithoutDrawing(file, bytes, bitmap);
    const redrawn = clean ? undefined : await redraw(bitmap);
    return {
      content: clean ?? redrawn!.content,
      dim: redrawn?.dim ?? `${bitmap.width}x${bitmap.height}`,
      blurhash: blurhashOf(bitmap),
    };
  } finally {
    bitmap.close();
  }
}

/** Nothing when the picture has to be drawn anew. */
function cleanWithoutDrawing(file: Blob, bytes: Uint8Array<ArrayBuffer>, bitmap: ImageBitmap): Blob | undefined {
  const asBlob = (content: Uint8Array<ArrayBuffer> | undefined) => content && new Blob([content], { type: file.type });
  if (isAnimatedImage(file.type, bytes.subarray(0, ANIMATION_SNIFF_BYTES))) {
    const still = asBlob(stripChunkMetadata(bytes));
    if (still) return still;
  }
  const isOversize = Math.max(bitmap.width, bitmap.height) > MAX_SIDE_PX;
  if (!isOversize && !hasImageMetadata(bytes)) return file;
  if (isPngSignature(bytes) && readCharacterCard(bytes)) {
    const card = stripPngMetadataKeepCard(bytes);
    if (card) return new Blob([card], { type: 'image/png' });
  }
  if (isCanvasReadbackReliable()) return undefined;
  const stripped = hasImageMetadata(bytes) ? (stripJpegMetadata(bytes) ?? stripChunkMetadata(bytes)) : bytes;
  if (!stripped) throw new Error("This browser blocks the canvas needed to remove this image's metadata.");
  return asBlob(stripped);
}

async function redraw(bitmap: ImageBitmap): Promise<{ readonly content: Blob; readonly dim: string }> {
  const scale = Math.min(1, MAX_SIDE_PX / Math.max(bitmap.width, bitmap.height));
  const { canvas, context } = draw(bitmap, Math.round(bitmap.width * scale), Math.round(bitmap.height * scale));
  const dim = `${canvas.width}x${canvas.height}`;
  const png = canvas.convertToBlob({ type: 'image/png' });
  // What is clear would become black.
  if (hasTransparency(context, canvas)) return { content: await png, dim };
  const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality: JPEG_QUALITY });
  const lossless = await png;
  return { content: jpeg.size <= lossless.size ? jpeg : lossless, dim };
}

function draw(bitmap: ImageBitmap, width: number, height: number) {
  const canvas = new OffscreenCanvas(Math.max(1, width), Math.max(1, height));
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Canvas 2D context unavailable');
  context.imageSmoothingQuality = 'high';
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
  return { canvas, context };
}

function hasTransparency(context: OffscreenCanvasRenderingContext2D, { width, height }: OffscreenCanvas): boolean {
  const { data } = context.getImageData(0, 0, width, height);
  for (let at = 3; at < data.length; at += 4) if (data[at] !== 255) return true;
  return false;
}

/** A few colours that stand there until the picture has come. */
function blurhashOf(bitmap: ImageBitmap): string | undefined {
  try {
    const height = Math.max(1, Math.round((bitmap.height * BLURHASH_WIDTH_PX) / bitmap.width));
    const { canvas, context } = draw(bitmap, BLURHASH_WIDTH_PX, height);
    const { data } = context.getImageData(0, 0, canvas.width, canvas.height);
    return encode(data, canvas.width, canvas.height, 4, 3);
  } catch {
    return undefined; // Nobody misses it for long.
  }
}
