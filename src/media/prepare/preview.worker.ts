import type { WorkerReport } from '../workers/timed-worker.ts';
import { drawOffscreen } from './blurhash-of.ts';

declare const self: DedicatedWorkerGlobalScope;

const SIDE_PX = 224;

const report = (message: WorkerReport<Blob | undefined>) => self.postMessage(message);

async function draw(file: Blob): Promise<Blob> {
  const picture = await createImageBitmap(file);
  const scale = Math.min(1, SIDE_PX / Math.min(picture.width, picture.height));
  const { canvas } = drawOffscreen(picture, Math.round(picture.width * scale), Math.round(picture.height * scale));
  picture.close();
  return canvas.convertToBlob({ type: 'image/webp' });
}

self.onmessage = async ({ data }: MessageEvent<Blob>) => report({ answer: await draw(data).catch(() => undefined) });
report('ready');
