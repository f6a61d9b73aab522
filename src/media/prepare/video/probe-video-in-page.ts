import { replaceExtension } from '../replace-extension.ts';
import { blurhashOf, drawOffscreen } from '../blurhash-of.ts';
import type { PreparedVideo } from './types.ts';

const STEP_LIMIT_MS = 15_000;
const POSTER_WIDTH_PX = 320;
const POSTER_QUALITY = 0.75;

/**
 * Describes a video with the help of a video element, for browsers that can't decode it otherwise. Empty if it doesn't
 * play here.
 */
export async function probeVideoInPage(file: File): Promise<Omit<PreparedVideo, 'file'>> {
  const url = URL.createObjectURL(file);
  const video = document.createElement('video');
  Object.assign(video, { muted: true, playsInline: true, preload: 'metadata' });
  try {
    await afterEvent(video, 'loadedmetadata', () => (video.src = url));
    const { videoWidth: width, videoHeight: height } = video;
    const length = Number.isFinite(video.duration) ? video.duration : 0;
    const facts = {
      dim: width > 0 && height > 0 ? `${width}x${height}` : undefined,
      duration: length > 0 ? Math.round(length) : undefined,
    };
    await afterEvent(video, 'seeked', () => (video.currentTime = length > 2 ? 1 : length / 2));
    const frame = await createImageBitmap(video);
    try {
      const scale = Math.min(1, POSTER_WIDTH_PX / width);
      const { canvas } = drawOffscreen(frame, Math.round(width * scale), Math.round(height * scale));
      const picture = await canvas.convertToBlob({ type: 'image/jpeg', quality: POSTER_QUALITY });
      const poster = new File([picture], replaceExtension(file.name, '.jpg'), { type: 'image/jpeg' });
      return { ...facts, poster, blurhash: blurhashOf(canvas) };
    } finally {
      frame.close();
    }
  } catch {
    return {}; // The video is sent without a description.
  } finally {
    video.removeAttribute('src');
    video.load();
    URL.revokeObjectURL(url);
  }
}

function afterEvent(video: HTMLVideoElement, name: 'loadedmetadata' | 'seeked', begin: () => void): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('Timed out')), STEP_LIMIT_MS);
    const settle = (isDone: boolean) => {
      clearTimeout(timer);
      if (isDone) resolve();
      else reject(new Error(`Video ${name} failed`));
    };
    video.addEventListener(name, () => settle(true), { once: true });
    video.addEventListener('error', () => settle(false), { once: true });
    begin();
  });
}
