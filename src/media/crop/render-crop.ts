import type { CropRect, Rotation } from './crop-geometry.ts';

export interface CropQuestion {
  readonly file: Blob;
  /** The picture, where only the page can draw it. */
  readonly drawn?: ImageBitmap | undefined;
  /** In the picture as it lies once it is mirrored and turned. */
  readonly area: CropRect;
  /** 0 leaves the size as it is. */
  readonly maxEdge: number;
  readonly rotation: Rotation;
  readonly mirror: boolean;
}
export type CropAnswer = { readonly content: Blob } | { readonly failure: string };

/** A slow phone needs long for a large animation. What takes longer will never end. */
const LIMIT_MS = 120_000;

/** A new picture with what lies in the frame: animations go on moving, photos become JPEG, what has clear parts PNG. */
export async function renderCrop(
  source: string,
  area: CropRect,
  maxEdge = 0,
  rotation: Rotation = 0,
  mirror = false,
): Promise<Blob> {
  const file = await (await fetch(source)).blob();
  const drawn = file.type === 'image/svg+xml' ? await drawSvg(source) : undefined;
  // One picture needs a lot of memory, all of which goes with the worker.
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
