import { stripVideoMetadata } from '../../metadata/videos/strip-video-metadata.ts';
import { probeVideoInPage } from './probe-video-in-page.ts';
import type { PreparedVideo, VideoReport } from './types.ts';

/** The encoders of some devices stop without an error. */
const SILENCE_LIMIT_MS = 120_000;

export interface PrepareVideoOptions {
  readonly signal: AbortSignal;
  /** From 0 to 1. */
  readonly onProgress?: ((fraction: number) => void) | undefined;
}

/**
 * Makes a video smaller, removes location and camera data, and describes it. If it can't become smaller, it keeps its
 * size.
 */
export async function prepareVideo(file: File, options: PrepareVideoOptions): Promise<PreparedVideo> {
  const canConvert = [globalThis.Worker, globalThis.OffscreenCanvas, globalThis.VideoEncoder].every(Boolean);
  const { video, facts } = canConvert ? await askWorker(file, options) : {};
  options.signal.throwIfAborted();
  return video ?? { ...(facts ?? (await probeVideoInPage(file))), file: await stripVideoMetadata(file) };
}

interface WorkerAnswer {
  readonly video?: PreparedVideo;
  /** What the worker had found out when it failed. */
  readonly facts?: Omit<PreparedVideo, 'file'> | undefined;
}

/** Each video has its own worker, so that all memory is released at the end. */
function askWorker(file: File, { signal, onProgress }: PrepareVideoOptions): Promise<WorkerAnswer> {
  return new Promise((resolve) => {
    const worker = new Worker(new URL('./video.worker.ts', import.meta.url), { type: 'module', name: 'video' });
    let facts: WorkerAnswer['facts'];
    let silence: ReturnType<typeof setTimeout>;
    const end = (answer: WorkerAnswer) => {
      clearTimeout(silence);
      signal.removeEventListener('abort', giveUp);
      worker.terminate();
      resolve(answer);
    };
    const giveUp = () => end({ facts });
    const wait = () => {
      clearTimeout(silence);
      silence = setTimeout(giveUp, SILENCE_LIMIT_MS);
    };
    worker.onerror = giveUp;
    worker.onmessage = ({ data }: MessageEvent<VideoReport>) => {
      wait();
      if (data.type === 'progress') onProgress?.(data.fraction);
      else if (data.type === 'seen') ({ facts } = data);
      else if (data.type === 'done') end({ video: data.video });
      else giveUp();
    };
    signal.addEventListener('abort', giveUp);
    wait();
    if (signal.aborted) giveUp();
    else worker.postMessage(file);
  });
}
