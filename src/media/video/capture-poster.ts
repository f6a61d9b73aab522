// Takes a frame from a video as its preview.
import { registerExitReset } from '#src/core/exit-resets.ts';

const MAX_EDGE = 960;
const QUALITY = 0.7;
const SEEK_SECS = 0.1;
/** Shorter data URLs contain nothing: the browser hasn't drawn the frame yet, or it is black. */
const MIN_LENGTH = 1_000;
/** Total length of the data URLs. */
const MAX_LETTERS = 8 * 2 ** 20;

/** By the video's own URL. Least recently used first. */
const posters = new Map<string, string>();

export function knownPoster(film: string): string | undefined {
  const poster = posters.get(film);
  if (poster) keep(film, poster);
  return poster;
}

/** Undefined if the video can't be read, or if the signal is aborted. */
export async function capturePoster(film: string, src: string, signal: AbortSignal): Promise<string | undefined> {
  const video = document.createElement('video');
  Object.assign(video, { muted: true, playsInline: true, crossOrigin: 'anonymous', preload: 'metadata' });
  try {
    const loaded = nextEvent(video, 'loadedmetadata', signal);
    video.src = src;
    await loaded;
    const found = nextEvent(video, 'seeked', signal);
    video.currentTime = SEEK_SECS;
    await found;
    const poster = drawFrame(video);
    if (poster.length <= MIN_LENGTH) return undefined;
    keep(film, poster);
    return poster;
  } catch {
    return undefined; // The player shows its own first frame.
  } finally {
    video.removeAttribute('src');
    video.load();
  }
}

function drawFrame(video: HTMLVideoElement): string {
  const [width, height] = [video.videoWidth || 320, video.videoHeight || 180];
  const scale = Math.min(1, MAX_EDGE / Math.max(width, height));
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(width * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/jpeg', QUALITY);
}

function keep(film: string, poster: string): void {
  if (posters.size === 0) registerExitReset('film posters', () => posters.clear());
  posters.delete(film);
  posters.set(film, poster);
  let letters = [...posters.values()].reduce((sum, { length }) => sum + length, 0);
  for (const [oldest, { length }] of posters) {
    if (letters <= MAX_LETTERS || oldest === film) break;
    posters.delete(oldest);
    letters -= length;
  }
}

function nextEvent(video: HTMLVideoElement, name: string, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal.aborted) reject(signal.reason);
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    video.addEventListener('error', () => reject(new Error('the film cannot be read')), { once: true });
    video.addEventListener(name, () => resolve(), { once: true });
  });
}
