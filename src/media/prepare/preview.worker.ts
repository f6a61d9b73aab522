import type { WorkerReport } from '../workers/timed-worker.ts';
import { drawOffscreen } from './blurhash-of.ts';
import type { Preview, PreviewQuestion } from './preview-of.ts';

declare const self: DedicatedWorkerGlobalScope;

const report = (message: WorkerReport<Preview | undefined>) => self.postMessage(message);

async function draw({ file, shortSide }: PreviewQuestion): Promise<Preview> {
  const bitmap = await createImageBitmap(file);
  const { height, width } = bitmap;
  const scale = Math.min(1, shortSide / Math.min(width, height));
  const { canvas } = drawOffscreen(bitmap, Math.round(width * scale), Math.round(height * scale));
  bitmap.close();
  // JPEG is encoded much faster. WebP is for images that may be transparent.
  const type = file.type === 'image/jpeg' ? file.type : 'image/webp';
  return { picture: await canvas.convertToBlob({ type }), width, height };
}

self.onmessage = async ({ data }: MessageEvent<PreviewQuestion>) =>
  report({ answer: await draw(data).catch(() => undefined) });
report('ready');
