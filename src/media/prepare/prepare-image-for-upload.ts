import { createTimedWorker } from '../workers/timed-worker.ts';
import type { ImageAnswer, ImageQuestion } from './prepare-image.ts';
import { replaceExtension } from './replace-extension.ts';

/** Slow phones need long for a large photo. */
const LIMIT_MS = 120_000;
const SVG_SIDE_PX = 1024;

const askWorker = createTimedWorker<ImageQuestion, ImageAnswer>(
  () => new Worker(new URL('./image.worker.ts', import.meta.url), { type: 'module', name: 'images' }),
  LIMIT_MS,
  { failure: 'The picture takes too long.' },
  { endsIdle: true },
);

export interface PreparedImageFile {
  readonly file: File;
  readonly dim: string;
  readonly blurhash?: string | undefined;
  /** Only if it was requested and is worthwhile. */
  readonly poster?: File | undefined;
}

/**
 * The image as it may be sent: upright, with at most 1920 pixels on its longer side, and without location, date and
 * camera data. Rejects if that fails.
 */
export async function prepareImageForUpload(file: File, needsThumbnail = false): Promise<PreparedImageFile> {
  // SVG files can contain their author and folder, so a rendered image is sent instead.
  const drawn = file.type === 'image/svg+xml' ? await drawSvg(file) : undefined;
  const answer = await askWorker({ file, drawn, needsThumbnail });
  if (!answer) throw new Error('The worker for pictures can not be loaded.');
  if ('failure' in answer) throw new Error(answer.failure);
  const { content, dim, blurhash, thumbnail } = answer;
  const name = content.type === file.type ? file.name : replaceExtension(file.name, EXTENSIONS[content.type] ?? '.png');
  const asFile = (blob: Blob, called: string) => new File([blob], called, { type: blob.type });
  const poster = thumbnail && asFile(thumbnail, replaceExtension(name, `.thumb${EXTENSIONS[thumbnail.type]}`));
  return { file: asFile(content, name), dim, blurhash, poster };
}

const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/jpeg': '.jpg',
  'image/png': '.png',
  'image/webp': '.webp',
};

async function drawSvg(file: File): Promise<ImageBitmap> {
  const url = URL.createObjectURL(file);
  try {
    const image = new Image();
    image.src = url;
    await image.decode();
    const { naturalWidth: width, naturalHeight: height } = image;
    const scale = SVG_SIDE_PX / Math.max(1, width, height);
    const size = width && height ? [width * scale, height * scale] : [SVG_SIDE_PX, SVG_SIDE_PX];
    const [resizeWidth = 1, resizeHeight = 1] = size.map((side) => Math.max(1, Math.round(side)));
    return await createImageBitmap(image, { resizeWidth, resizeHeight, resizeQuality: 'high' });
  } finally {
    URL.revokeObjectURL(url);
  }
}
