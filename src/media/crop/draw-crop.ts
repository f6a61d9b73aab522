import { isCanvasReadbackReliable } from '#src/shell/ui/people/canvas-readback.ts';
import { hasTransparency } from '../pictures/has-transparency.ts';
import { rotatedSize, type CropRect, type Rotation } from './crop-geometry.ts';

const JPEG_QUALITY = 0.92;

/** Mirrors and rotates an image, and returns the part inside the frame. Transparent parts stay transparent. */
export async function drawCrop(
  picture: ImageBitmap,
  crop: CropRect,
  maxEdge: number,
  rotation: Rotation,
  mirror: boolean,
): Promise<Blob> {
  if (!isCanvasReadbackReliable()) throw new Error('This browser blocks the canvas that pictures are cropped on.');
  const scale = maxEdge > 0 ? Math.min(1, maxEdge / Math.max(crop.width, crop.height)) : 1;
  const width = Math.max(1, Math.round(crop.width * scale));
  const height = Math.max(1, Math.round(crop.height * scale));
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Canvas context unavailable');
  const shown = rotatedSize(picture, rotation);
  context.imageSmoothingQuality = 'high';
  context.scale(width / crop.width, height / crop.height);
  context.translate(shown.width / 2 - crop.x, shown.height / 2 - crop.y);
  context.rotate((rotation * Math.PI) / 180);
  if (mirror) context.scale(-1, 1);
  context.drawImage(picture, -picture.width / 2, -picture.height / 2);
  const type = hasTransparency(context, canvas) ? 'image/png' : 'image/jpeg';
  return canvas.convertToBlob({ type, quality: JPEG_QUALITY });
}
