import type { WorkerReport } from '../workers/timed-worker.ts';
import { drawOffscreen } from './blurhash-of.ts';
import type { PreviewQuestion } from './preview-of.ts';

declare const self: DedicatedWorkerGlobalScope;

const report = (message: WorkerReport<Blob | undefined>) => self.postMessage(message);

async function draw({ file, shortSide }: PreviewQuestion): Promise<Blob> {
  const picture = await createImageBitmap(file);
  const scale = Math.min(1, shortSide / Math.min(picture.width, picture.height));
  const { canvas } = drawOffscreen(picture, Math.round(picture.width * scale), Math.round(picture.height * scale));
  picture.close();
  // Much faster than WebP, which is for what may be clear.
  return canvas.convertToBlob({ type: file.type === 'image/jpeg' ? file.type : 'image/webp' });
}

self.onmessage = async ({ data }: MessageEvent<PreviewQuestion>) =>
  report({ answer: await draw(data).catch(() => undefined) });
report('ready');
