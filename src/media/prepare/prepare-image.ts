// Prepares an image for sending: no larger than necessary, and without metadata.
import { isCanvasReadbackReliable } from '#src/shell/ui/people/canvas-readback.ts';
import { readCharacterCard, stripPngMetadataKeepCard } from '../cards/character-card.ts';
import { hasImageMetadata, stripChunkMetadata } from '../metadata/pictures/image-metadata.ts';
import { isPngSignature } from '../metadata/pictures/png-chunks.ts';
import { stripJpegMetadata } from '../metadata/pictures/jpeg-metadata.ts';
import { hasTransparency } from '../pictures/has-transparency.ts';
import { ANIMATION_SNIFF_BYTES, isAnimatedImage } from '../pictures/is-animated-image.ts';
import { blurhashOf, drawOffscreen } from './blurhash-of.ts';

const MAX_SIDE_PX = 1920;
const JPEG_QUALITY = 0.85;
const THUMBNAIL_SIDE_PX = 768;
const THUMBNAIL_QUALITY = 0.75;

export interface PreparedImage {
  readonly content: Blob;
  /** Such as "800x600". */
  readonly dim: string;
  readonly blurhash?: string | undefined;
  readonly thumbnail?: Blob | undefined;
}

export interface ImageQuestion {
  readonly file: Blob;
  readonly needsThumbnail: boolean;
  /** The decoded image, if only the page can decode it. */
  readonly drawn?: ImageBitmap | undefined;
}
export type ImageAnswer = PreparedImage | { readonly failure: string };

export async function prepareImage({ file, drawn, needsThumbnail }: ImageQuestion): Promise<PreparedImage> {
  const bitmap = drawn ?? (await createImageBitmap(file));
  try {
    const bytes = new Uint8Array(await file.arrayBuffer());
    const clean = drawn ? undefined : cleanWithoutDrawing(file, bytes, bitmap);
    const { content, dim } = clean ? { content: clean, dim: `${bitmap.width}x${bitmap.height}` } : await redraw(bitmap);
    const isStill = !isAnimatedImage(content.type, bytes.subarray(0, ANIMATION_SNIFF_BYTES));
    const thumbnail = needsThumbnail && isStill && isCanvasReadbackReliable() && (await thumbnailOf(bitmap, content));
    return { content, dim, blurhash: blurhashOf(bitmap), thumbnail: thumbnail || undefined };
  } finally {
    bitmap.close();
  }
}

/** Undefined if the image has to be encoded again. */
function cleanWithoutDrawing(file: Blob, bytes: Uint8Array<ArrayBuffer>, bitmap: ImageBitmap): Blob | undefined {
  const asBlob = (content: Uint8Array<ArrayBuffer> | undefined) => content && new Blob([content], { type: file.type });
  if (isAnimatedImage(file.type, bytes.subarray(0, ANIMATION_SNIFF_BYTES))) {
    const still = asBlob(stripChunkMetadata(bytes));
    if (still) return still;
  }
  const isOversize = Math.max(bitmap.width, bitmap.height) > MAX_SIDE_PX;
  if (!isOversize && !hasImageMetadata(bytes)) return file;
  // The user's own card is kept, however long it is.
  if (isPngSignature(bytes) && readCharacterCard(bytes, { maxChunkBytes: Infinity })) {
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
  const { canvas, context } = drawOffscreen(
    bitmap,
    Math.round(bitmap.width * scale),
    Math.round(bitmap.height * scale),
  );
  const dim = `${canvas.width}x${canvas.height}`;
  const png = canvas.convertToBlob({ type: 'image/png' });
  // JPEG would turn transparent parts black.
  if (hasTransparency(context, canvas)) return { content: await png, dim };
  const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality: JPEG_QUALITY });
  const lossless = await png;
  return { content: jpeg.size <= lossless.size ? jpeg : lossless, dim };
}

/** For readers who just scroll past. Undefined if it would save less than half. */
async function thumbnailOf(bitmap: ImageBitmap, content: Blob): Promise<Blob | undefined> {
  const scale = Math.min(1, THUMBNAIL_SIDE_PX / Math.max(bitmap.width, bitmap.height));
  const { canvas } = drawOffscreen(bitmap, Math.round(bitmap.width * scale), Math.round(bitmap.height * scale));
  const type = content.type === 'image/jpeg' ? 'image/jpeg' : 'image/webp';
  const thumbnail = await canvas.convertToBlob({ type, quality: THUMBNAIL_QUALITY });
  return thumbnail.type === type && thumbnail.size <= content.size / 2 ? thumbnail : undefined;
}
