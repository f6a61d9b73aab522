import { drawCrop } from './draw-crop.ts';
import { cropGif } from './gif/crop-gif.ts';
import { isGifBytes } from './gif/is-gif-bytes.ts';
import type { CropAnswer, CropQuestion } from './render-crop.ts';

declare const self: DedicatedWorkerGlobalScope;

async function crop({ area, drawn, file, maxEdge, mirror, rotation }: CropQuestion): Promise<Blob> {
  const head = new Uint8Array(await file.slice(0, 4).arrayBuffer());
  if (!isGifBytes(head)) return drawCrop(drawn ?? (await createImageBitmap(file)), area, maxEdge, rotation, mirror);
  const gif = cropGif(new Uint8Array(await file.arrayBuffer()), area, maxEdge, rotation, mirror);
  if (!gif) throw new Error('GIF editing failed');
  return new Blob([gif], { type: 'image/gif' });
}

self.onmessage = ({ data }: MessageEvent<CropQuestion>) => {
  const answer = (message: CropAnswer) => self.postMessage(message);
  crop(data).then(
    (content) => answer({ content }),
    (error: unknown) => answer({ failure: error instanceof Error ? error.message : String(error) }),
  );
};
