import type { CropRect, Rotation } from './crop-geometry.ts';

export interface CropQuestion {
  readonly file: Blob;
  /** The decoded image, if only the page can decode it. */
  readonly drawn?: ImageBitmap | undefined;
  /** In the image after mirroring and rotating it. */
  readonly area: CropRect;
  /** 0 keeps the size. */
  readonly maxEdge: number;
  readonly rotation: Rotation;
  readonly mirror: boolean;
}
export type CropAnswer = { readonly content: Blob } | { readonly failure: string };

/** Slow phones need long for a large animation. Anything slower will never finish. */
const LIMIT_MS = 120_000;

/**
 * Returns a new image with the part inside the frame. Animations stay animated, photos become JPEG, and images with
 * transparency PNG.
 */
export async function renderCrop(
  source: string,
  area: CropRect,
  maxEdge = 0,
  rotation: Rotation = 0,
  mirror = false,
): Promise<Blob> {
  const file = await (await fetch(source)).blob();
  const drawn = file.type === 'image/svg+xml' ? await drawSvg(source) : undefined;
  // Each image needs a lot of memory, which is only released completely with the worker.
  const worker = new Worker(new URL('./crop.worker.ts', import.meta.url), { type: 'module', name: 'crop' });
  try {
    worker.postMessage({ file, drawn, area, maxEdge, rotation, mirror } satisfies CropQuestion, drawn ? [drawn] : []);
    return await answerOf(worker);
  } finally {
    worker.terminate();
  }
}

function answerOf(worker: Worker): Promise<Blob> {
  return new Promise((resolve, reject) => {
    const fail = (reason: string) => {
      clearTimeout(timer);
      reject(new Error(reason));
    };
    const timer = setTimeout(() => fail('Cropping takes too long'), LIMIT_MS);
    worker.onerror = () => fail('The worker has failed');
    worker.onmessage = ({ data }: MessageEvent<CropAnswer>) => {
      if ('failure' in data) return fail(data.failure);
      clearTimeout(timer);
      resolve(data.content);
    };
  });
}

async function drawSvg(source: string): Promise<ImageBitmap> {
  const image = new Image();
  image.src = source;
  await image.decode();
  return createImageBitmap(image);
}
